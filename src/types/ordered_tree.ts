/**
 * Trees of saved records that a person can put in order. Groups and records stand mixed in the same lists.
 */

export interface SavedGroup {
  id: string;
  createdTime: string;
  updatedTime: string;
  name: string;
  /** An empty id stands for the top level. */
  parentId: string | null;
}

/** A group, or a record with all its fields. `Type` is the name for records in this tree. */
export type TreeNode<Type extends string, Record> =
  | ({ type: Type; sort: number; children?: undefined } & Record)
  | {
      type: 'group';
      sort: number;
      id: string;
      name: string;
      parentId: string | null;
      children: TreeNode<Type, Record>[];
    };

/** A tree of the groups alone, to choose one from. */
export interface GroupNode {
  id: string;
  name: string;
  /** The position among groups and records together. */
  sort: number;
  children: GroupNode[];
}
