import { isAscii, isUtf8, transcode } from 'node:buffer';
import { type CipherGCMTypes, createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { buildSettings } from '../../common/build_settings';
import { requireKeys } from './keys';

const SHARED = 'aes-256-cbc';
const OWN: CipherGCMTypes = 'aes-256-gcm';
const BLOCK_BYTES = 16;
/**
 * The length of the vector in both forms, though the second one needs only 12 bytes. Earlier releases take a
 * value that begins otherwise for a text that was never encrypted, and encrypt it once more.
 */
const VECTOR_BYTES = 16;
const VECTOR_HEX = VECTOR_BYTES * 2;
/**
 * The first bytes of a vector are the mark of its key. The random bytes that are left are as many as the
 * cipher's authors ask for.
 */
const MARK_BYTES = 4;

const sharedKey = createHash('sha256').update(buildSettings.cipherText).digest();

let random = Buffer.alloc(0);

/**
 * Takes random bytes from a larger supply, since asking for a few each time takes as long as encrypting a
 * password.
 */
function newVector(length: number): Buffer {
  if (random.length < length) random = randomBytes(4096);
  const vector = random.subarray(0, length);
  random = random.subarray(length);
  return vector;
}

/**
 * Encrypts with the key that every installation has, for values that are sent between them, and for those
 * that are kept without a lock. The form is the vector in hex, a colon, and the ciphertext in hex.
 */
export const sharedCipher = {
  encrypt(text: string): string {
    const vector = newVector(VECTOR_BYTES);
    const cipher = createCipheriv(SHARED, sharedKey, vector);
    return `${vector.toString('hex')}:${cipher.update(text, 'utf8', 'hex')}${cipher.final('hex')}`;
  },

  /** Null for anything that can't be decrypted; never throws. */
  decrypt(data: unknown): string | null {
    const parts = partsOf(data);
    return parts && !parts.tag ? openParts(parts) : null;
  },
};

/**
 * Encrypts with a given key. The form is the same, followed by a colon and a tag, which tells the two forms
 * apart.
 */
export const keyCipher = {
  encrypt(key: Uint8Array, text: string): string {
    const vector = Buffer.concat([markOf(key), newVector(VECTOR_BYTES - MARK_BYTES)]);
    const cipher = createCipheriv(OWN, key, vector);
    const ciphertext = cipher.update(text, 'utf8', 'hex') + cipher.final('hex');
    return [vector.toString('hex'), ciphertext, cipher.getAuthTag().toString('hex')].join(':');
  },

  decrypt(key: Uint8Array, data: unknown): string | null {
    const parts = partsOf(data);
    const { tag } = parts ?? {};
    if (!parts || !tag) return null;
    return open(() => createDecipheriv(OWN, key, parts.vector).setAuthTag(tag), parts.ciphertext);
  },
};

/** Encrypts a value that is kept on this machine. Throws while the program is locked. */
export function encryptSecret(text: string): string {
  const { current } = requireKeys();
  return current ? keyCipher.encrypt(current, text) : sharedCipher.encrypt(text);
}

/**
 * Null for anything that can't be decrypted, which isn't the same as an empty text. While the program is
 * locked, throws for values that need the passphrase.
 */
export function decryptSecret(stored: unknown): string | null {
  const parts = partsOf(stored);
  return parts && openParts(parts);
}

/**
 * Reads the value of an encrypted column. From before the column was encrypted there may still be plain
 * texts.
 */
export function readColumn(stored: string): string {
  const parts = partsOf(stored);
  return parts ? (openParts(parts) ?? '') : stored;
}

/**
 * Encrypts a text that only some people consider secret, such as a remark. Without a lock it is stored as
 * plain text, which earlier releases can read too.
 */
export const lockText = (text: string): string => (requireKeys().current ? encryptSecret(text) : text);
export const isTextLocked = (stored: unknown): boolean => partsOf(stored)?.tag !== undefined;
export const readLockedText = (stored: string): string =>
  isTextLocked(stored) ? readColumn(stored) : stored;

/** Whether a stored value has one of the two encrypted forms. */
export const isEncrypted = (data: unknown): boolean => partsOf(data) !== null;

/**
 * Whether a stored value would be written differently now, because it has another key or isn't encrypted yet.
 */
export function isOutdated(stored: unknown): boolean {
  if (typeof stored !== 'string' || stored === '') return false;
  const { current } = requireKeys();
  // This quick check is enough for most of the thousands of values when the lock is switched.
  const mayBeNew = current ? stored.startsWith(keyMark(current)) : !stored.includes(':', VECTOR_HEX + 1);
  if (!mayBeNew) return true;
  const { vector, tag } = partsOf(stored) ?? {};
  return !vector || (current ? !tag || !isMarked(vector, current) : tag !== undefined);
}

/** Encrypts a stored value as it would be written now. If it can't be decrypted, it stays as it is. */
export function renewSecret(stored: string): string {
  const parts = partsOf(stored);
  const text = parts ? openParts(parts) : stored;
  return text === null ? stored : encryptSecret(text);
}

/** A number that differs for each key. A database stores it to note which key all of its texts have. */
export function keyNumber(): number {
  const { current } = requireKeys();
  // The field in SQLite has 32 bits with a sign, and is 0 in a new file.
  return current ? (markOf(current).readUInt32BE() >>> 2) + 2 : 1;
}

function openParts({ vector, ciphertext, tag }: Parts): string | null {
  if (!tag) return open(() => createDecipheriv(SHARED, sharedKey, vector), ciphertext);
  const { current, former } = requireKeys();
  const key = [...(current ? [current] : []), ...former].find((one) => isMarked(vector, one));
  return key ? open(() => createDecipheriv(OWN, key, vector).setAuthTag(tag), ciphertext) : null;
}

/** A short text that tells keys apart, and says nothing about them. */
export const keyMark = (key: Uint8Array): string => markOf(key).toString('hex');

const marks = new WeakMap<Uint8Array, Buffer>();

function markOf(key: Uint8Array): Buffer {
  const mark = marks.get(key) ?? createHash('sha256').update(key).digest().subarray(0, MARK_BYTES);
  marks.set(key, mark);
  return mark;
}

const isMarked = (vector: Buffer, key: Uint8Array): boolean =>
  vector.subarray(0, MARK_BYTES).equals(markOf(key));

function open(start: () => ReturnType<typeof createDecipheriv>, ciphertext: Buffer): string | null {
  try {
    const decipher = start();
    const text = Buffer.concat([decipher.update(ciphertext), decipher.final()]);
    return isUtf8(text) ? textOf(text) : null;
  } catch {
    // The value has another key, or is damaged.
    return null;
  }
}

/** Node's own decoding takes some eight times as long for a long text in Chinese. */
const textOf = (bytes: Buffer): string =>
  isAscii(bytes) ? bytes.toString('latin1') : transcode(bytes, 'utf8', 'utf16le').toString('utf16le');

interface Parts {
  vector: Buffer;
  ciphertext: Buffer;
  /** Only values with a key of their own have a tag. */
  tag?: Buffer;
}

function partsOf(data: unknown): Parts | null {
  if (typeof data !== 'string' || data[VECTOR_HEX] !== ':') return null;
  const end = data.indexOf(':', VECTOR_HEX + 1);
  const vector = bytesOf(data.slice(0, VECTOR_HEX));
  const ciphertext = bytesOf(data.slice(VECTOR_HEX + 1, end < 0 ? undefined : end));
  if (!vector || !ciphertext) return null;
  if (end < 0)
    return ciphertext.length > 0 && ciphertext.length % BLOCK_BYTES === 0 ? { vector, ciphertext } : null;
  const tag = bytesOf(data.slice(end + 1));
  return tag?.length === BLOCK_BYTES ? { vector, ciphertext, tag } : null;
}

/** Node's own hex decoder stops at the first invalid digit without an error, so the length is checked. */
function bytesOf(hex: string): Buffer | null {
  const bytes = Buffer.from(hex, 'hex');
  return bytes.length * 2 === hex.length ? bytes : null;
}
