/** What the program and the helper say to each other about a copy or a move of files and folders. */
import type { LocalTransferErrorCode } from '../../local/transfer_error';
import type { FileBeside } from '../../types/file_beside';
import type {
  LocalTransferConflict,
  LocalTransferConflictPolicy,
  LocalTransferItem,
  LocalTransferProgress,
} from '../../types/local_transfer';

/** What the record of a transfer says of its files; the others are counted. */
export const ITEMS_BYTES = 64 * 1024;

export const itemBytes = (item: LocalTransferItem): number => Buffer.byteLength(JSON.stringify(item));

export interface TransferRequest {
  operation: 'copy' | 'move';
  /** In their normal form, none of them in another one. */
  sourcePaths: string[];
  targetPath: string;
  conflictPolicy: LocalTransferConflictPolicy;
  /** All that is left to do of the request, which has been tried before. */
  left?: LeftItem[] | undefined;
}

export type LeftItem = Pick<LocalTransferItem, 'sourcePath' | 'targetPath' | 'errorCode'>;

/** The target has the name already. */
export type LocalTransferQuestion = Omit<LocalTransferConflict, 'conflictId'>;
export type LocalTransferAnswer = 'overwrite' | 'skip' | 'keep-both';

/** How far it has come; of the items only those that are new. */
export interface TransferStep extends Omit<LocalTransferProgress, 'items'> {
  /** What didn't simply go well, as far as the record has room for it. */
  newItems: LocalTransferItem[];
  /** Old paths and new ones, of a folder that went whole only its own. */
  moved: [from: string, to: string][];
  /** All that lies beside somebody's files now, or is about to. */
  beside: FileBeside[];
}

/** Only a question has an answer; none means that the transfer is off. */
export type TransferNews = { step: TransferStep } | { question: LocalTransferQuestion };

export interface TransferEnd {
  state: 'completed' | 'failed' | 'canceled' | 'unknown';
  errorCode: LocalTransferErrorCode | null;
}
