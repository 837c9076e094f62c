import type { TreeNode } from './ordered_tree';

export interface SavedCommand {
  id: string;
  createdTime: string;
  updatedTime: string;
  name: string;
  /** May hold several lines. */
  value: string;
  /** The empty text is the top level. */
  groupId: string | null;
}

export type CommandTreeNode = TreeNode<'command', SavedCommand>;
