import type { LimitFunction } from 'p-limit';
import type { StopWork } from '../session_work';
import type { AssertCurrent, TransferExecution, TransferOrder } from './execution';
import type { RemoteSide } from './side';

/** All that the queue of transfers needs of a connection with a server, whatever its protocol. */
export interface TransferConnection {
  /** The id under which the page knows the connection. */
  readonly id: string;
  /**
   * "terminal:" and the id of the saved host, "ftp:" and that of an FTP connection, or a key of the
   * connection's own.
   */
  readonly connectionKey: string;
  /** The server's place, see `class/place`. */
  readonly place: string;
  /** False from the moment in which somebody closes the connection. */
  readonly isOpen: boolean;
  readonly ended: AbortSignal;
  /** The server answers nothing, and another way to it is being looked for. */
  readonly isSilent: boolean;
  /** Waits for a line that carries something, however long that takes. Fails when the connection is over. */
  untilReached(): Promise<void>;
  /**
   * Waits until no command of a lost connection writes on the server any more. Call this before anything is
   * written.
   */
  settle(): Promise<void>;
  /** Removes copies and parts from the server that no transfer needs any more. */
  tidy(): Promise<void>;
  /**
   * Keeps the connection open until the work is done, which the caller tells by calling the function that
   * this gives.
   */
  startWork(stop?: StopWork): () => void;
  /** The connection ends with its work, since no page shows it. */
  abandon(): void;
  /**
   * Set where the connection's transfers take turns among themselves, in place of the turns that all others
   * share.
   */
  readonly inTurn?: LimitFunction;
  /** Gives access to the server's files, to look at them. */
  side(assertCurrent: AssertCurrent): RemoteSide;
  /** These make an upload and a download; neither begins by itself. */
  send(order: TransferOrder): TransferExecution;
  fetch(order: TransferOrder): TransferExecution;
}
