import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { buildSettings } from '../../common/build_settings';

const ALGORITHM = 'aes-256-cbc';
const BLOCK_BYTES = 16;
/** The vector is as long as a block. */
const VECTOR_HEX = BLOCK_BYTES * 2;

const key = createHash('sha256').update(buildSettings.cipherText).digest();
const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/**
 * The form that every installation reads, for what travels between them: the vector in hex, a colon, the ciphertext
 * in hex.
 */
export const sharedCipher = {
  encrypt(text: string): string {
    const vector = randomBytes(BLOCK_BYTES);
    const cipher = createCipheriv(ALGORITHM, key, vector);
    return `${vector.toString('hex')}:${cipher.update(text, 'utf8', 'hex')}${cipher.final('hex')}`;
  },

  /** Null for whatever cannot be decrypted; it never fails. */
  decrypt(data: unknown): string | null {
    const parts = partsOf(data);
    if (!parts) return null;
    try {
      const decipher = createDecipheriv(ALGORITHM, key, parts.vector);
      return decoder.decode(Buffer.concat([decipher.update(parts.ciphertext), decipher.final()]));
    } catch {
      // Another key or damaged bytes: there is no value to give.
      return null;
    }
  },
};

/** Ciphers what is kept on this machine. */
export const encryptSecret = (text: string): string => sharedCipher.encrypt(text);

/** Null for whatever cannot be decrypted. */
export const decryptSecret = (stored: unknown): string | null => sharedCipher.decrypt(stored);

/** Whether a stored value has the cipher's form. */
export const isEncrypted = (data: unknown) => partsOf(data) !== null;

function partsOf(data: unknown): { vector: Buffer; ciphertext: Buffer } | null {
  if (typeof data !== 'string' || data[VECTOR_HEX] !== ':') return null;
  const vector = bytesOf(data.slice(0, VECTOR_HEX));
  const ciphertext = bytesOf(data.slice(VECTOR_HEX + 1));
  const isWhole = ciphertext !== null && ciphertext.length > 0 && ciphertext.length % BLOCK_BYTES === 0;
  return vector && isWhole ? { vector, ciphertext } : null;
}

/** Node's own hex reader stops at the first bad digit and says nothing. */
function bytesOf(hex: string): Buffer | null {
  const bytes = Buffer.from(hex, 'hex');
  return bytes.length * 2 === hex.length ? bytes : null;
}
