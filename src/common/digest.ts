import { createHash } from 'node:crypto';

/** The SHA-256 in lower-case hexadecimal digits. */
export const sha256 = (content: Buffer | string) => createHash('sha256').update(content).digest('hex');

export const isSha256 = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
