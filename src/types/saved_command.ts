import type { TreeNode } from './ordered_tree';

export interface SavedCommand {
  id: string;
  createdTime: string;
  updatedTime: string;
  name: string;
  /** The command itself, which may have several lines. */
  value: string;
  /** An empty id stands for the top level. */
  groupId: string | null;
}

export type CommandTreeNode = TreeNode<'command', SavedCommand>;
