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
  /** Of the file or folder that was looked at, or `missing`. */
  version: string;
  /** With them alone, the call can be prepared again. */
  approved: Readonly<Record<string, unknown>>;
  /** What the call takes back. */
  restorable: RestorableChange | undefined;
}

export interface RestorableChange {
  row: AgentFileChangeRow;
  /** Of the copy of the old text that earlier versions have left. */
  backupVersion: string | undefined;
  /** What the worker has to know of it. */
  request: Record<string, string>;
}
