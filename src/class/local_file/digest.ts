import { createHash } from 'node:crypto';

/** In lower-case hexadecimal digits. */
export const sha256 = (content: Buffer | string) => createHash('sha256').update(content).digest('hex');
