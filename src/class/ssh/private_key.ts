import ssh2, { type ParsedKey } from 'ssh2';
import { Refusal } from '../../common/errors';
import { fromPkcs8, isPkcs8 } from './pkcs8';

/** Takes a quarter of a second or more when the key is locked. */
export function readPrivateKey(text: string, passphrase?: string): ParsedKey {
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
