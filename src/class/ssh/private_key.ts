import { createHash } from 'node:crypto';
import ssh2, { type ParsedKey } from 'ssh2';
import { Refusal } from '../../common/errors';
import { fromPkcs8, isPkcs8 } from './pkcs8';

const unlocked = new Map<string, ParsedKey>();

/**
 * Reads a private key. Unlocking one takes a quarter of a second, in which no terminal moves, so an
 * unlocked key is kept in memory until the program ends, as a key agent keeps it.
 */
export function readPrivateKey(text: string, passphrase: string | undefined): ParsedKey {
  if (!passphrase) return parse(text);
  const id = createHash('sha256')
    .update(JSON.stringify([text, passphrase]))
    .digest('base64');
  const key = unlocked.get(id) ?? parse(text, passphrase);
  unlocked.set(id, key);
  return key;
}

function parse(text: string, passphrase?: string): ParsedKey {
  // A file may hold several keys; the first one counts.
  const [key] = [parseAnyForm(text, passphrase)].flat();
  if (key instanceof Error) throw new Refusal(`Cannot parse privateKey: ${key.message}`);
  if (!key?.isPrivateKey()) throw new Refusal('privateKey value does not contain a (valid) private key');
  return key;
}

function parseAnyForm(text: string, passphrase?: string): ReturnType<typeof ssh2.utils.parseKey> {
  if (!isPkcs8(text)) return ssh2.utils.parseKey(text, passphrase);
  try {
    return ssh2.utils.parseKey(fromPkcs8(text, passphrase));
  } catch (error) {
    return error as Error;
  }
}
