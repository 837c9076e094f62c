/**
 * Converts paths to `file:` addresses and back, as desktops use them. Their escapes stand for the bytes of
 * the names.
 */
import { bytesOfText, holdsBytes, textOfPath } from './byte_names';

export function addressOfPath(path: string): string {
  return `file://${escapedPath(path)}`;
}

export function pathOfAddress(address: string): string {
  const bytes = new URL(address).pathname.replace(/%([\da-f]{2})/gi, (_, byte) =>
    String.fromCharCode(Number.parseInt(byte, 16)),
  );
  return textOfPath(Buffer.from(bytes, 'latin1'));
}

export const escapedPath = (path: string) => path.split('/').map(escapedName).join('/');

function escapedName(name: string): string {
  if (!holdsBytes(name)) return encodeURIComponent(name);
  return [...bytesOfText(name)].map((byte) => `%${byte.toString(16).padStart(2, '0')}`).join('');
}
