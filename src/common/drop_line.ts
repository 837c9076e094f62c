import { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { TLSSocket } from 'node:tls';

/**
 * Closes a connection that carries nothing any more, and discards what was still to be sent. Otherwise the
 * system would try to send it for minutes, and an old command could arrive after newer ones. A connection
 * inside another one has no such call and is just closed.
 */
export function dropLine(line: Duplex & { resetAndDestroy?(): void }): void {
  const canReset = !(line instanceof TLSSocket || (line instanceof Socket && line.connecting));
  if (canReset && !line.destroyed && line.resetAndDestroy) line.resetAndDestroy();
  else line.destroy();
}
