/** What the program and a process of the helper say to each other, one JSON text each. */
import type { NativeOperations, OperationName } from './operations';

export type Request =
  | { operation: OperationName; input: Parameters<NativeOperations[OperationName]>[0] }
  /** Asks the running operation to stop where it may; it answers in any case. */
  | { cancel: true }
  /** The answer to the news, with which the operation may go on. */
  | { goOn: unknown };

export type Reply =
  /** The first message: everything that the operations need has loaded. */
  | { ready: true }
  /** What a long operation has to tell on its way. */
  | { news: unknown }
  | { value: unknown }
  /** One of the program's own codes, or the system's name for an error, such as "ENOSPC". */
  | { code: string }
  /** A fault in the helper itself, for the log. */
  | { fault: string };
