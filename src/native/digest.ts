import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { systemPath } from '../common/byte_names';
import type { Progress } from './operations';

const CHUNK_BYTES = 1024 * 1024;

export interface DigestRequest {
  path: string;
  /** How many bytes to read, from the beginning on. */
  bytes: number;
}

/**
 * SHA-256 of the file's beginning, or of the whole file if that is shorter, in lower-case hexadecimal digits.
 */
export async function digestOfStart(
  { path, bytes }: DigestRequest,
  progress: Progress<null>,
): Promise<string> {
  const hash = createHash('sha256');
  const chunk = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, bytes));
  const file = openSync(systemPath(path), 'r');
  try {
    for (let position = 0; position < bytes; ) {
      const length = readSync(file, chunk, 0, Math.min(chunk.length, bytes - position), position);
      if (length === 0) break;
      hash.update(chunk.subarray(0, length));
      position += length;
      if (progress.isDue) await progress.tell(null);
    }
    return hash.digest('hex');
  } finally {
    closeSync(file);
  }
}
