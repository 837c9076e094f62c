/** What the program and the helper say to each other about a copy or a move of files and folders. */
import type { LocalTransferErrorCode } from '../../local/transfer_error';
import type { FileBeside } from '../../types/file_beside';
import type {
  LocalTransferConflict,
  LocalTransferConflictPolicy,
  LocalTransferItem,
  LocalTransferProgress,
} from '../../types/local_transfer';

/** Room that the record of a transfer has for single files. All others are only counted. */
export const ITEMS_BYTES = 64 * 1024;

export const itemBytes = (item: LocalTransferItem): number => Buffer.byteLength(JSON.stringify(item));

export interface TransferRequest {
  operation: 'copy' | 'move';
  /** Paths in their normal form, of which none lies in another one. */
  sourcePaths: string[];
  targetPath: string;
  conflictPolicy: LocalTransferConflictPolicy;
  /**
   * When the person has agreed to replace whatever has a taken name, in milliseconds since 1970. A file that somebody has
   * changed after that stays, and is named. Without it, all may be replaced.
   */
  agreedAt?: number | undefined;
  /** An earlier attempt has named such files. So the person is asked about each of them now. */
  asksAboutNewer?: boolean | undefined;
  /** Given when the request has been tried before: all that is left to do of it. */
  left?: LeftItem[] | undefined;
}

export type LeftItem = Pick<LocalTransferItem, 'sourcePath' | 'targetPath' | 'errorCode'>;

/** Asked when something in the target folder has the name already. */
export type LocalTransferQuestion = Omit<LocalTransferConflict, 'conflictId'>;
export type LocalTransferAnswer = 'overwrite' | 'skip' | 'keep-both';

/** How far a transfer has come. Of its items, only those are told that are new. */
export interface TransferStep extends Omit<LocalTransferProgress, 'items'> {
  /** The items that didn't simply go well, as far as the record has room for them. */
  newItems: LocalTransferItem[];
  /** The old and the new path of all that has moved. A folder that went whole has only its own. */
  moved: [from: string, to: string][];
  /** All temporary files that lie beside somebody's files now, or are about to. */
  beside: FileBeside[];
}

/** Only a question has an answer; none means that the transfer is off. */
export type TransferNews = { step: TransferStep } | { question: LocalTransferQuestion };

export interface TransferEnd {
  state: 'completed' | 'failed' | 'canceled' | 'unknown';
  errorCode: LocalTransferErrorCode | null;
}
