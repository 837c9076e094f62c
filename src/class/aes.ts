import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { buildSettings } from '../common/build_settings';

const ALGORITHM = 'aes-256-cbc';
const VECTOR_BYTES = 16;
const BLOCK_HEX = 32;
const HEX = /^[0-9a-f]*$/i;

const key = createHash('sha256').update(buildSettings.cipherText).digest();

/** The cipher of fields kept encrypted at rest: the vector in hex, a colon, the ciphertext in hex. */
export const Aes = {
  encrypt(text: string): string {
    const vector = randomBytes(VECTOR_BYTES);
    const cipher = createCipheriv(ALGORITHM, key, vector);
    return `${vector.toString('hex')}:${cipher.update(text, 'utf8', 'hex')}${cipher.final('hex')}`;
  },

  /** Null for whatever cannot be decrypted; it never fails. */
  decrypt(data: unknown): string | null {
    if (!isEncrypted(data)) return null;
    const [vector = '', ciphertext = ''] = data.split(':');
    try {
      const decipher = createDecipheriv(ALGORITHM, key, Buffer.from(vector, 'hex'));
      const bytes = Buffer.concat([decipher.update(ciphertext, 'hex'), decipher.final()]);
      return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
    } catch {
      // Another key or damaged bytes: there is no value to give.
      return null;
    }
  },
};

/** Whether a stored value has the cipher's form. Node's own hex reader drops bad digits silently. */
export function isEncrypted(data: unknown): data is string {
  if (typeof data !== 'string') return false;
  const [vector, ciphertext] = data.split(':');
  return (
    vector?.length === BLOCK_HEX &&
    HEX.test(vector) &&
    ciphertext !== undefined &&
    ciphertext.length > 0 &&
    ciphertext.length % BLOCK_HEX === 0 &&
    HEX.test(ciphertext)
  );
}
