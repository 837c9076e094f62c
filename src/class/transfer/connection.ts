import type { LimitFunction } from 'p-limit';
import type { StopWork } from '../session_work';
import type { AssertCurrent, TransferExecution, TransferOrder } from './execution';
import type { RemoteSide } from './side';

/** All that the queue of transfers needs of a connection with a server, whatever its protocol. */
export interface TransferConnection {
  /** By which the page knows it. */
  readonly id: string;
  /** "terminal:" and the id of the saved host, "ftp:" and that of an FTP connection, or one of its own. */
  readonly connectionKey: string;
  /** Which machine this is, see `class/place`. */
  readonly place: string;
  /** False from the moment in which it is being closed. */
  readonly isOpen: boolean;
  readonly ended: AbortSignal;
  /** Belongs before anything is written: done once nothing that an earlier one has left writes there any more. */
  settle(): Promise<void>;
  /** Removes what nobody needs any more there. */
  tidy(): Promise<void>;
  /** Keeps it open until the work is done, which the function that it gives back says. */
  startWork(stop?: StopWork): () => void;
  /** No page shows it: it ends with its work. */
  abandon(): void;
  /** Where its transfers go one after the other, and beside those of all others. */
  readonly inTurn?: LimitFunction;
  /** The server's files, to be looked at. */
  side(assertCurrent: AssertCurrent): RemoteSide;
  /** Neither begins by itself. */
  send(order: TransferOrder): TransferExecution;
  fetch(order: TransferOrder): TransferExecution;
}
