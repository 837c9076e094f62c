import { computed, type Ref } from 'vue';
import { treeNodes } from './tree_walk';

export interface TickableNode<Node> {
  key: string;
  /** Missing for a row that can't have others below it. */
  children?: Node[];
  /** Whether the row can neither be ticked nor opened. */
  disabled?: boolean;
  /** False for a row without a box. Rows below it still have theirs. */
  tickable?: boolean;
}

interface Ticking<Node> {
  nodes(): Node[];
  /** The keys of the ticked rows; missing while there are no boxes. */
  checkedKeys: Ref<Set<string> | undefined>;
  /**
   * Whether only members can be ticked, and not groups. The box of a group then shows how many of its members
   * are ticked, and changes all of them. Otherwise a group can be ticked itself, but only with everything in
   * it.
   */
  membersOnly(): boolean;
  disabled(): boolean;
}

interface TickState {
  checked: boolean | 'mixed';
  /** Whether the box can't be used. */
  fixed: boolean;
}

/** The state of each box in a tree, and what a click on one changes. */
export function useTreeTicks<Node extends TickableNode<Node>>(ticking: Ticking<Node>) {
  const { checkedKeys } = ticking;

  const states = computed(() => {
    const checked = checkedKeys.value;
    const found = new Map<string, TickState>();
    if (!checked) return found;

    function look(node: Node): TickState {
      const below = (node.children ?? []).map(look);
      const isGroup = node.children !== undefined;
      const isSummary = isGroup && ticking.membersOnly();
      const isAny = below.some((state) => state.checked !== false);
      // Members that can't be ticked don't keep their group from counting as full.
      const isFull =
        isAny && below.every((state) => state.checked === true || (state.fixed && !state.checked));
      const state: TickState = {
        checked: (isSummary ? isFull : checked?.has(node.key)) || (isAny && 'mixed'),
        fixed:
          ticking.disabled() ||
          node.disabled === true ||
          (isGroup ? isSummary && below.every(({ fixed }) => fixed) : node.tickable === false),
      };
      found.set(node.key, state);
      return state;
    }
    for (const node of ticking.nodes()) look(node);
    return found;
  });

  const stateOf = ({ key }: Node): TickState => states.value.get(key) ?? { checked: false, fixed: true };

  /** Ticks or unticks a row. `above` are the groups that it is in. */
  function toggle(node: Node, above: Node[]): void {
    if (node.tickable === false || stateOf(node).fixed) return;
    const keys = treeNodes([node])
      .filter((member) => member.tickable !== false && !stateOf(member).fixed)
      .filter((member) => !member.children || !ticking.membersOnly())
      .map(({ key }) => key);
    const checked = new Set(checkedKeys.value);
    if (stateOf(node).checked === true) {
      for (const key of [...keys, ...above.map((group) => group.key)]) checked.delete(key);
    } else {
      for (const key of keys) checked.add(key);
    }
    checkedKeys.value = checked;
  }

  return { stateOf, toggle };
}
