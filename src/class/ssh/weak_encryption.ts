import { say } from '../../common/say';
import { keyType } from '../trust/known_hosts';

/** What can be broken at the price of some computers, in the order in which the handshake names it. */
const WEAK_STEPS: [step: RegExp, name: string][] = [
  [/^Handshake: KEX algorithm: diffie-hellman-group1-sha1$/, 'diffie-hellman-group1'],
  [/^Handshake: C->S Cipher: 3des-cbc$/i, '3DES'],
];
const TOO_SHORT_BITS = 1024;

/** Notes what of a connection's encryption is too weak to rely on; only old devices have nothing better. */
export class WeakEncryption {
  private readonly found = new Set<string>();

  /** Reads a line of the handshake. */
  readStep(line: string): void {
    for (const [step, name] of WEAK_STEPS) if (step.test(line)) this.found.add(name);
  }

  /** The line for the person who types there; undefined where all is well. */
  warning(hostKey: Buffer | undefined): string | undefined {
    const bits = hostKey && lengthOf(hostKey);
    const key = bits && bits <= TOO_SHORT_BITS ? [say('KEY_OF_BITS', { bits })] : [];
    const weak = [...key, ...this.found];
    return weak.length > 0 ? say('ENCRYPTION_WEAK', { weak: weak.join(', ') }) : undefined;
  }
}

/** In bits, of the kinds of key that may be short. */
function lengthOf(key: Buffer): number | undefined {
  // Which of its numbers says how strong the key is.
  const place = { 'ssh-rsa': 2, 'ssh-dss': 1 }[keyType(key)];
  if (place === undefined) return undefined;
  let at = 0;
  for (let field = 0; field < place; field += 1) at += 4 + key.readUInt32BE(at);
  const number = key.subarray(at + 4, at + 4 + key.readUInt32BE(at));
  return BigInt(`0x${number.toString('hex')}`).toString(2).length;
}
