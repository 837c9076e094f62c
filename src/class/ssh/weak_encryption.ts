import { say } from '../../common/say';
import { keyType } from '../trust/known_hosts';

/**
 * Algorithms that can be broken at the price of some computers, in the order in which the handshake names
 * them.
 */
const WEAK_STEPS: [step: RegExp, name: string][] = [
  [/^Handshake: KEX algorithm: diffie-hellman-group1-sha1$/, 'diffie-hellman-group1'],
  [/^Handshake: C->S Cipher: 3des-cbc$/i, '3DES'],
];
const TOO_SHORT_BITS = 1024;

/**
 * Notes which parts of a connection's encryption are too weak to rely on. Only old devices have nothing
 * better.
 */
export class WeakEncryption {
  private readonly found = new Set<string>();

  /** Reads a line of the handshake. */
  readStep(line: string): void {
    for (const [step, name] of WEAK_STEPS) if (step.test(line)) this.found.add(name);
  }

  /** The warning for the person who types there; undefined where all is well. */
  warning(hostKey: Buffer | undefined): string | undefined {
    const bits = hostKey && lengthOf(hostKey);
    const key = bits && bits <= TOO_SHORT_BITS ? [say('KEY_OF_BITS', { bits })] : [];
    const weak = [...key, ...this.found];
    return weak.length > 0 ? say('ENCRYPTION_WEAK', { weak: weak.join(', ') }) : undefined;
  }
}

/** The length in bits, for the kinds of key that may be too short. */
function lengthOf(key: Buffer): number | undefined {
  // The position of the number that says how strong the key is.
  const place = { 'ssh-rsa': 2, 'ssh-dss': 1 }[keyType(key)];
  if (place === undefined) return undefined;
  let at = 0;
  for (let field = 0; field < place; field += 1) at += 4 + key.readUInt32BE(at);
  const number = key.subarray(at + 4, at + 4 + key.readUInt32BE(at));
  return BigInt(`0x${number.toString('hex')}`).toString(2).length;
}
