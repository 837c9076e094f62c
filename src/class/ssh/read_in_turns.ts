import type { Duplex } from 'node:stream';

/** Working through so many bytes takes about half a millisecond. */
const BYTES_A_TURN = 64 * 1024;

/**
 * Reads a limited amount in each turn of the event loop. The system hands over up to two megabytes of a fast
 * download in one turn, and the keys of all terminals would wait behind them. Call this when somebody else
 * has begun to read from the socket.
 */
export function readInTurns(socket: Duplex): void {
  let read = 0;
  const nextTurn = () => {
    const isResting = read >= BYTES_A_TURN;
    read = 0;
    if (isResting) socket.resume();
  };
  socket.on('data', (block: Buffer) => {
    if (read === 0) setImmediate(nextTurn);
    read += block.length;
    if (read >= BYTES_A_TURN) socket.pause();
  });
}
