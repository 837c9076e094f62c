import type { ParsedKey } from 'ssh2';
import { CodedError, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { SSH_KEY_LOCKED } from '../../types/ssh_event';
import { ssh2 } from './library';
import { fromPkcs8, isPkcs8 } from './pkcs8';

/** The passphrase is missing or wrong. The person can correct it in the login. */
export class LockedKeyError extends CodedError<typeof SSH_KEY_LOCKED> {
  constructor(message: string) {
    super(message, SSH_KEY_LOCKED);
  }
}

/** Reads a private key in any form. Takes a quarter of a second or more when the key is locked. */
export function readPrivateKey(text: string, passphrase?: string): ParsedKey {
  // A file may hold several keys; the first one counts.
  const [key] = [parseAnyForm(text, passphrase)].flat();
  if (key instanceof Error) throw keyError(key, text, passphrase);
  if (!key?.isPrivateKey()) throw new Refusal(say('KEY_IS_PUBLIC'));
  return key;
}

/** Whether the key can't be read without a passphrase. */
export function isLockedKey(text: string): boolean {
  try {
    readPrivateKey(text);
    return false;
  } catch (error) {
    return error instanceof LockedKeyError;
  }
}

/**
 * How the library complains about a locked key. OpenSSH's form shows in no other way that a key is locked;
 * the other forms say so at their top.
 */
const COMPLAINT = /passphrase|decrypt|integrity/i;

function keyError({ message }: Error, text: string, passphrase: string | undefined): Error {
  if (!COMPLAINT.test(message) && !text.includes('ENCRYPTED'))
    return new Refusal(say('KEY_UNREADABLE', { reason: message }));
  return new LockedKeyError(say(passphrase ? 'KEY_PASSPHRASE_WRONG' : 'KEY_NEEDS_PASSPHRASE'));
}

/** OpenSSL writes the curve's name ahead of the key, which repeats it. */
const CURVE = /^\s*-----BEGIN EC PARAMETERS-----[^-]*-----END EC PARAMETERS-----\s*/;
/** Keys in PuTTY's form, of which the library reads few kinds. */
const PUTTY = /^\s*PuTTY-User-Key-File-/;

/** Spaces around each line, which a key has that was copied from a terminal or out of a settings file. */
const OUTER_SPACES = /^[^\S\n]+|[^\S\n]+$/gm;

function parseAnyForm(file: string, passphrase?: string): ParsedKey | Error {
  const text = PUTTY.test(file) ? file : file.trim().replace(OUTER_SPACES, '').replace(CURVE, '');
  if (!isPkcs8(text)) {
    const parsed = ssh2().utils.parseKey(text, passphrase);
    return parsed instanceof Error && PUTTY.test(text) ? new Error(say('PUTTY_KEY_UNREADABLE')) : parsed;
  }
  try {
    return ssh2().utils.parseKey(fromPkcs8(text, passphrase));
  } catch (error) {
    return error as Error;
  }
}
