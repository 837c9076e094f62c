/**
 * What a call would find at its target, read right before the person is asked about it. The card shows these
 * facts, the approval covers them, and the call compares them again before it changes anything.
 */
export interface AgentFindings {
  /**
   * Files whose texts the person reads together with the call. Only their digests, which are among the other
   * facts, are compared.
   */
  files?: readonly ShownFile[];
  [fact: string]: unknown;
}

/**
 * A file whose text is shown with a call. For a call on a server, `before` and `after` are ids of stored
 * texts that only the person can read; for one on this machine, they are the texts themselves.
 */
export interface ShownFile {
  path: string;
  /** The present text; missing for a new file, and for a file that can't be shown. */
  before?: string;
  /** The new text, if the call's arguments don't contain it. */
  after?: string;
}
