import { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { TLSSocket } from 'node:tls';

/**
 * Ends a line that carries nothing any more. The system would go on for minutes to send what it still holds, and a command
 * that arrives then meets what has been done since. A line that goes over another one has a way of its own to do that.
 */
export function dropLine(line: Duplex & { resetAndDestroy?(): void }): void {
  const canReset = !(line instanceof TLSSocket || (line instanceof Socket && line.connecting));
  if (canReset && !line.destroyed && line.resetAndDestroy) line.resetAndDestroy();
  else line.destroy();
}
