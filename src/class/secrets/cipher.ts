import { isAscii, isUtf8, transcode } from 'node:buffer';
import { type CipherGCMTypes, createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { buildSettings } from '../../common/build_settings';
import { requireKeys } from './keys';

const SHARED = 'aes-256-cbc';
const OWN: CipherGCMTypes = 'aes-256-gcm';
const BLOCK_BYTES = 16;
/**
 * In both forms, though the second one needs only 12: earlier releases take what begins otherwise for a text that was
 * never encrypted, and encrypt it once more.
 */
const VECTOR_BYTES = 16;
const VECTOR_HEX = VECTOR_BYTES * 2;
/** A vector begins with the mark of its key. The rest is as much as the cipher's authors ask for. */
const MARK_BYTES = 4;

const sharedKey = createHash('sha256').update(buildSettings.cipherText).digest();

let random = Buffer.alloc(0);

/** To ask for a few bytes each time would take as long as to encrypt a password. */
function newVector(length: number): Buffer {
  if (random.length < length) random = randomBytes(4096);
  const vector = random.subarray(0, length);
  random = random.subarray(length);
  return vector;
}

/**
 * The form that every installation reads, for what travels between them and for what is kept without a lock: the vector
 * in hex, a colon, the ciphertext in hex.
 */
export const sharedCipher = {
  encrypt(text: string): string {
    const vector = newVector(VECTOR_BYTES);
    const cipher = createCipheriv(SHARED, sharedKey, vector);
    return `${vector.toString('hex')}:${cipher.update(text, 'utf8', 'hex')}${cipher.final('hex')}`;
  },

  /** Null for whatever cannot be decrypted; it never fails. */
  decrypt(data: unknown): string | null {
    const parts = partsOf(data);
    return parts && !parts.tag ? openParts(parts) : null;
  },
};

/** The same with a key of one's own, and a colon and a tag behind it, by which a value says how it is read. */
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

/** Encrypts what is kept on this machine. Fails while the program is locked. */
export function encryptSecret(text: string): string {
  const { current } = requireKeys();
  return current ? keyCipher.encrypt(current, text) : sharedCipher.encrypt(text);
}

/**
 * Null for whatever cannot be decrypted, which is not the same as the empty text. Fails for what only the passphrase
 * opens while the program is locked.
 */
export function decryptSecret(stored: unknown): string | null {
  const parts = partsOf(stored);
  return parts && openParts(parts);
}

/** What an encrypted column holds. From before it was encrypted there may be texts that stand as they are. */
export function readColumn(stored: string): string {
  const parts = partsOf(stored);
  return parts ? (openParts(parts) ?? '') : stored;
}

/**
 * For what is a secret only to some, such as a remark: while there is no lock it stands as it is, also for earlier
 * releases.
 */
export const lockText = (text: string): string => (requireKeys().current ? encryptSecret(text) : text);
export const isTextLocked = (stored: unknown): boolean => partsOf(stored)?.tag !== undefined;
export const readLockedText = (stored: string): string =>
  isTextLocked(stored) ? readColumn(stored) : stored;

/** Whether a stored value has one of the two forms. */
export const isEncrypted = (data: unknown): boolean => partsOf(data) !== null;

/** Whether a stored value would be written otherwise now: with another key, or encrypted at all. */
export function isOutdated(stored: unknown): boolean {
  if (typeof stored !== 'string' || stored === '') return false;
  const { current } = requireKeys();
  // A glance tells for most of thousands when the lock is switched.
  const mayBeNew = current ? stored.startsWith(keyMark(current)) : !stored.includes(':', VECTOR_HEX + 1);
  if (!mayBeNew) return true;
  const { vector, tag } = partsOf(stored) ?? {};
  return !vector || (current ? !tag || !isMarked(vector, current) : tag !== undefined);
}

/** The value as it is written now. What can't be read stays as it is. */
export function renewSecret(stored: string): string {
  const parts = partsOf(stored);
  const text = parts ? openParts(parts) : stored;
  return text === null ? stored : encryptSecret(text);
}

/** Another one for each key; for a database that notes which one all of its texts have. */
export function keyNumber(): number {
  const { current } = requireKeys();
  // SQLite's field has 32 bits with a sign, and 0 for a new file.
  return current ? (markOf(current).readUInt32BE() >>> 2) + 2 : 1;
}

function openParts({ vector, ciphertext, tag }: Parts): string | null {
  if (!tag) return open(() => createDecipheriv(SHARED, sharedKey, vector), ciphertext);
  const { current, former } = requireKeys();
  const key = [...(current ? [current] : []), ...former].find((one) => isMarked(vector, one));
  return key ? open(() => createDecipheriv(OWN, key, vector).setAuthTag(tag), ciphertext) : null;
}

/** Tells keys apart, and nothing about them. */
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
    // Another key or damaged bytes: there is no value to give.
    return null;
  }
}

/** Node's own reader takes some eight times as long for a long text in Chinese. */
const textOf = (bytes: Buffer): string =>
  isAscii(bytes) ? bytes.toString('latin1') : transcode(bytes, 'utf8', 'utf16le').toString('utf16le');

interface Parts {
  vector: Buffer;
  ciphertext: Buffer;
  /** Only behind a key of one's own. */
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

/** Node's own hex reader stops at the first bad digit and says nothing. */
function bytesOf(hex: string): Buffer | null {
  const bytes = Buffer.from(hex, 'hex');
  return bytes.length * 2 === hex.length ? bytes : null;
}
