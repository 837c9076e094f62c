/**
 * What was found where a call would act, right before the person is asked about it. The card shows it, the yes covers
 * it, and the call compares before it does anything.
 */
export interface AgentFindings {
  /** Texts that the person reads with the call. What is compared are their digests, which stand beside them. */
  files?: readonly ShownFile[];
  [fact: string]: unknown;
}

/** Of a call on a server the texts are ids of what only the person can read; of one on this machine they stand here. */
export interface ShownFile {
  path: string;
  /** What is there; absent for a new file, and for what can't be shown. */
  before?: string;
  /** What will be there, where the arguments of the call don't say it. */
  after?: string;
}
