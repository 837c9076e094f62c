/** Trees of saved records that a person puts in order: groups and what they hold stand mixed. */

export interface SavedGroup {
  id: string;
  createdTime: string;
  updatedTime: string;
  name: string;
  /** The empty text is the top level. */
  parentId: string | null;
}

/** A group, or a record with all its fields; `Type` is what a record of this tree is called. */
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

/** For whoever looks for a group only. */
export interface GroupNode {
  id: string;
  name: string;
  /** Counts the records beside it too. */
  sort: number;
  children: GroupNode[];
}
