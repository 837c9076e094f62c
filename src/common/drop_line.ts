import { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { TLSSocket } from 'node:tls';

/**
 * Ends a line that carries nothing any more. The system would go on for minutes to send what it still holds, and a command
 * that arrives then meets what has been done since.
 */
export function dropLine(line: Duplex): void {
  const isTcp = line instanceof Socket && !(line instanceof TLSSocket);
  if (isTcp && !line.destroyed && !line.connecting) line.resetAndDestroy();
  else line.destroy();
}
