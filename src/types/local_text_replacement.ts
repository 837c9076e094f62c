/**
 * A request to replace a text file by a finished new one, with the state in which the old one is expected.
 */
export interface LocalTextReplaceRequest {
  target: string;
  /**
   * The path of the new file, in the target's own folder. It exists already, unless `namelessFile` or
   * `agentStage` provides it.
   */
  temporary: string;
  /** On Linux, the path of a descriptor that holds the finished file. The file gets a name only now. */
  namelessFile?: string;
  agentStage?: LocalTextAgentStage;
  /**
   * True to create a new file: nothing may have the target's name, and the facts about an old file aren't
   * compared.
   */
  create: boolean;
  /**
   * `digest` and `nextDigest` are the SHA-256 of the old and the new content, as lower-case hexadecimal
   * digits.
   */
  digest: string;
  nextDigest: string;
  inode: string;
  modifiedNs: string;
  changedNs: string;
  mode: string;
  size: number;
  parentDevice: string;
  parentInode: string;
  /** A file descriptor of this process that keeps the folder open for reading. */
  parentDescriptor?: number;
}

/**
 * For a caller that has only the new content. The process that replaces the file then writes the new one,
 * too.
 */
export interface LocalTextAgentStage {
  /** The folder in which the caller may work. The target must lie within it. */
  root: string;
  device: string;
  inode: string;
  contentBase64: string;
  /** The name of a new file in the target's folder that gets the old content; null for no such file. */
  backup: string | null;
}

/** Facts by which a file can be recognised later. */
export interface LocalFileReceipt {
  device: string;
  inode: string;
  modifiedNs: string;
  changedNs: string;
  size: string;
}

export interface LocalTextInstallReceipt {
  installed: LocalFileReceipt;
  backup: LocalFileReceipt | null;
}
