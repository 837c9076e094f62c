import { createHash, randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto';
import { keyCipher } from '../secrets/cipher';

/**
 * One try takes about a tenth of a second and 32 MiB. That is too much for guessing, and unnoticeable for the
 * person who knows the password.
 */
const COST = { N: 32_768, r: 8, p: 1 };
const SALT_BYTES = 16;
const HASH_BYTES = 32;

const STORED = /^scrypt\$(\d+)\$(\d+)\$(\d+)\$([\w+/=]+)\$([\w+/=]+)$/;
/** The form in which earlier releases stored a password. It is replaced when the next password is set. */
const BARE_DIGEST = /^[0-9a-f]{32}$/;
/**
 * While the lock is on, the hash isn't stored; it encrypts the key of all secrets, and that is stored in this
 * form. Earlier releases take it for a wrong password, and stay at their lock screen.
 */
const WRAPPED = /^wrapped\$(\d+)\$(\d+)\$(\d+)\$([\w+/=]+)\$([0-9a-f:]+)$/;

/** Gives one text with everything that a later check needs: function, cost, salt and hash. */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(SALT_BYTES);
  const hash = await derive(password, salt, COST, HASH_BYTES);
  return storedForm('scrypt', salt, hash.toString('base64'));
}

export async function isPassword(password: string, stored: string): Promise<boolean> {
  if (BARE_DIGEST.test(stored)) {
    return timingSafeEqual(Buffer.from(bareDigest(password), 'hex'), Buffer.from(stored, 'hex'));
  }
  const { cost, salt, end } = partsOf(stored, STORED) ?? {};
  if (!cost || !salt || !end) return false;
  const hash = Buffer.from(end, 'base64');
  return timingSafeEqual(await derive(password, salt, cost, hash.length), hash);
}

export const isWrappedKey = (stored: string): boolean => WRAPPED.test(stored);

export async function wrapKey(key: Uint8Array, password: string): Promise<string> {
  const salt = randomBytes(SALT_BYTES);
  const hash = await derive(password, salt, COST, HASH_BYTES);
  return storedForm('wrapped', salt, keyCipher.encrypt(hash, Buffer.from(key).toString('base64')));
}

/**
 * Wraps a key with a stored hash, for when the password itself isn't known. The password then opens the key
 * as it has matched the hash.
 */
export async function wrapKeyByHash(key: Uint8Array, stored: string): Promise<string> {
  if (BARE_DIGEST.test(stored)) return wrapKey(key, stored);
  const [, N, r, p, salt, hash = ''] = stored.split('$');
  const wrapped = keyCipher.encrypt(Buffer.from(hash, 'base64'), Buffer.from(key).toString('base64'));
  return ['wrapped', N, r, p, salt, wrapped].join('$');
}

/** Null for a wrong password. */
export async function unwrapKey(stored: string, password: string): Promise<Uint8Array | null> {
  const { cost, salt, end } = partsOf(stored, WRAPPED) ?? {};
  if (!cost || !salt) return null;
  for (const known of [password, bareDigest(password)]) {
    const key = keyCipher.decrypt(await derive(known, salt, cost, HASH_BYTES), end);
    if (key !== null) return Buffer.from(key, 'base64');
  }
  return null;
}

const bareDigest = (password: string): string => createHash('md5').update(password).digest('hex');

const storedForm = (name: string, salt: Buffer, end: string): string =>
  [name, COST.N, COST.r, COST.p, salt.toString('base64'), end].join('$');

function partsOf(stored: string, form: RegExp) {
  const [, N, r, p, salt, end] = form.exec(stored) ?? [];
  if (!salt || !end) return null;
  return { cost: { N: Number(N), r: Number(r), p: Number(p) }, salt: Buffer.from(salt, 'base64'), end };
}

function derive(password: string, salt: Buffer, cost: typeof COST, length: number): Promise<Buffer> {
  const options: ScryptOptions = { ...cost, maxmem: 256 * cost.N * cost.r };
  return new Promise((resolve, reject) => {
    scrypt(password, salt, length, options, (error, hash) => (error ? reject(error) : resolve(hash)));
  });
}
