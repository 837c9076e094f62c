import { createHash, randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto';

/** About a tenth of a second and 32 MiB a try: too dear for guessing, nothing to whoever knows it. */
const COST = { N: 32_768, r: 8, p: 1 };
const SALT_BYTES = 16;
const HASH_BYTES = 32;

const STORED = /^scrypt\$(\d+)\$(\d+)\$(\d+)\$([\w+/=]+)\$([\w+/=]+)$/;
/** The form of earlier releases; the next password that is set replaces it. */
const BARE_DIGEST = /^[0-9a-f]{32}$/;

/** One text that holds all that a later check needs: function, cost, salt and hash. */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(SALT_BYTES);
  const hash = await derive(password, salt, COST, HASH_BYTES);
  return ['scrypt', COST.N, COST.r, COST.p, salt.toString('base64'), hash.toString('base64')].join('$');
}

export async function isPassword(password: string, stored: string): Promise<boolean> {
  if (BARE_DIGEST.test(stored)) {
    return timingSafeEqual(createHash('md5').update(password).digest(), Buffer.from(stored, 'hex'));
  }
  const [, N, r, p, salt, expected] = STORED.exec(stored) ?? [];
  if (!salt || !expected) return false;
  const hash = Buffer.from(expected, 'base64');
  const cost = { N: Number(N), r: Number(r), p: Number(p) };
  return timingSafeEqual(await derive(password, Buffer.from(salt, 'base64'), cost, hash.length), hash);
}

function derive(password: string, salt: Buffer, cost: typeof COST, length: number): Promise<Buffer> {
  const options: ScryptOptions = { ...cost, maxmem: 256 * cost.N * cost.r };
  return new Promise((resolve, reject) => {
    scrypt(password, salt, length, options, (error, hash) => (error ? reject(error) : resolve(hash)));
  });
}
