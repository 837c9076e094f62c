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

export interface SavedCommandGroup {
  id: string;
  createdTime: string;
  updatedTime: string;
  name: string;
  parentId: string | null;
}

/** Groups and commands stand mixed, in the order that the person has given them. */
export type CommandTreeNode =
  | ({ type: 'command'; sort: number; children?: undefined } & SavedCommand)
  | {
      type: 'group';
      sort: number;
      id: string;
      name: string;
      parentId: string | null;
      children: CommandTreeNode[];
    };

export interface CommandGroupNode {
  id: string;
  name: string;
  /** Counts the commands beside it too. */
  sort: number;
  children: CommandGroupNode[];
}
