/** A finished file that is to take a text file's place, and what is expected of the old one. */
export interface LocalTextReplaceRequest {
  target: string;
  /** In the target's own folder. It exists already, unless one of the next two brings it. */
  temporary: string;
  /** On Linux the path of a descriptor that holds the finished file, which gets its name only now. */
  namelessFile?: string;
  agentStage?: LocalTextAgentStage;
  /** The target's name must be free; nothing is then expected of an old file. */
  create: boolean;
  /** SHA-256 of the old and of the new content, in lower-case hexadecimal digits. */
  digest: string;
  nextDigest: string;
  inode: string;
  modifiedNs: string;
  changedNs: string;
  mode: string;
  size: number;
  parentDevice: string;
  parentInode: string;
  /** A descriptor of this process that holds the folder, open for reading. */
  parentDescriptor?: number;
}

/** For a caller that has only the new content: the files are written where they will be swapped. */
export interface LocalTextAgentStage {
  /** The folder that the caller may work in; it must lie on the way to the target. */
  root: string;
  device: string;
  inode: string;
  contentBase64: string;
  /** A new file in the target's folder that gets the old content. */
  backup: string | null;
}

/** By which a file can be recognised later. */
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
