import type { AgentFileChangeRow, AgentFileChangeStore } from '../../../records/file_changes';
import type { LocalNativeCallContext } from '../../calls/call_context';
import type { FileWorker } from './file_worker';

/** One call about a file of a distribution, as it was approved. */
export interface GuestFileCall {
  context: LocalNativeCallContext;
  /** Where changes are written down. */
  store: AgentFileChangeStore;
  worker: FileWorker;
  path: string;
  /** Version of the file or folder that was looked at, or `missing`. */
  version: string;
  /** The approved arguments, from which alone the call can be prepared again. */
  approved: Readonly<Record<string, unknown>>;
  /** The change that the call takes back, if it takes one back. */
  restorable: RestorableChange | undefined;
}

export interface RestorableChange {
  row: AgentFileChangeRow;
  /** Version of the copy of the old text that earlier versions of the program left beside the file. */
  backupVersion: string | undefined;
  /** What the worker has to know about the change. */
  request: Record<string, string>;
}
