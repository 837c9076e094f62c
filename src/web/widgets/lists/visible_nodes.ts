import { Comment, Fragment, Text, type VNode } from 'vue';

/** Whether a slot draws anything. Comments, disabled parts and blanks don't count. */
export function drawsSomething(nodes: VNode[] | undefined): boolean {
  return (nodes ?? []).some((node) => {
    if (node.type === Comment) return false;
    if (node.type === Text) return String(node.children).trim() !== '';
    if (node.type === Fragment) return drawsSomething(node.children as VNode[]);
    return true;
  });
}
