import { createPrivateKey, createPublicKey, diffieHellman, type KeyObject, randomBytes } from 'node:crypto';

/** A secret exponent needs twice the strength of the longest session key. */
const SECRET_BYTES = 64;
/** The object identifier 1.2.840.113549.1.3.1, which says what the numbers behind it are for. */
const KEY_AGREEMENT = Buffer.from('06092a864886f70d010301', 'hex');

const ZERO = Buffer.alloc(1);

/** The bytes that the encoding of keys puts in front of each part, to tell its kind. */
const Tag = { integer: 0x02, bits: 0x03, bytes: 0x04, sequence: 0x30 } as const;

/**
 * One side of a Diffie-Hellman exchange in a group that the server has chosen. Node's own class first checks
 * that its prime is one, which takes seconds; the server vouches for it with the signature that follows.
 */
export class AgreedGroup {
  private readonly numbers: Buffer;
  private readonly secret: KeyObject;

  constructor(
    private readonly prime: Buffer,
    private readonly generator: Buffer,
  ) {
    this.numbers = part(Tag.sequence, KEY_AGREEMENT, part(Tag.sequence, integer(prime), integer(generator)));
    const exponent = part(Tag.bytes, integer(randomBytes(SECRET_BYTES)));
    const key = part(Tag.sequence, integer(ZERO), this.numbers, exponent);
    this.secret = createPrivateKey({ key, format: 'der', type: 'pkcs8' });
  }

  getPrime(): Buffer {
    return this.prime;
  }

  getGenerator(): Buffer {
    return this.generator;
  }

  /** Gives the public key. */
  generateKeys(): Buffer {
    return this.computeSecret(this.generator);
  }

  /** Fails on another side's public key that would give the secret away. */
  computeSecret(otherPublicKey: Buffer): Buffer {
    const number = part(Tag.bits, ZERO, integer(otherPublicKey));
    const key = part(Tag.sequence, this.numbers, number);
    const publicKey = createPublicKey({ key, format: 'der', type: 'spki' });
    return diffieHellman({ privateKey: this.secret, publicKey });
  }
}

/** A whole number in the shortest encoding. The zero in front keeps it from reading as a negative one. */
function integer(bytes: Buffer): Buffer {
  const digits = bytes.subarray(bytes.findIndex((byte) => byte !== 0));
  return part(Tag.integer, ...(digits.readUInt8() > 0x7f ? [ZERO] : []), digits);
}

function part(tag: number, ...contents: Buffer[]): Buffer {
  const content = Buffer.concat(contents);
  const head = Buffer.from([tag, 0x82, 0, 0]);
  head.writeUInt16BE(content.length, 2);
  return Buffer.concat([head, content]);
}
