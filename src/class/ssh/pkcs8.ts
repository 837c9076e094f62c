/**
 * Reads private keys in the form that OpenSSL and many cloud consoles write, and gives them in the older
 * forms that the SSH library reads.
 */
import { createPrivateKey, type KeyObject } from 'node:crypto';
import { Refusal } from '../../common/errors';

const HEADER = /^\s*-----BEGIN (ENCRYPTED )?PRIVATE KEY-----/;
/** The private part is padded to whole blocks of this size, even when the key isn't encrypted. */
const BLOCK_BYTES = 8;

export const isPkcs8 = (text: string) => HEADER.test(text);

/** Gives the key in an older form and without its passphrase. */
export function fromPkcs8(text: string, passphrase: string | undefined): string {
  const key = createPrivateKey({ key: text, passphrase });
  switch (key.asymmetricKeyType) {
    case 'rsa':
      return String(key.export({ type: 'pkcs1', format: 'pem' }));
    case 'ec':
      return String(key.export({ type: 'sec1', format: 'pem' }));
    case 'ed25519':
      return toOpenSsh(key);
    default:
      throw new Refusal(`Unsupported key type: ${key.asymmetricKeyType}`);
  }
}

/** Ed25519 keys have no older form than OpenSSH's own. */
function toOpenSsh(key: KeyObject): string {
  const { x = '', d = '' } = key.export({ format: 'jwk' });
  const [open, secret] = [Buffer.from(x, 'base64url'), Buffer.from(d, 'base64url')];
  const [type, none] = [field('ssh-ed25519'), field('none')];
  const check = Buffer.alloc(8);
  const content = Buffer.concat([check, type, field(open), field(Buffer.concat([secret, open])), field('')]);
  const padding = Buffer.from(Array.from({ length: -content.length & (BLOCK_BYTES - 1) }, (_, at) => at + 1));
  const bytes = Buffer.concat([
    Buffer.from('openssh-key-v1\0'),
    ...[none, none, field(''), Buffer.from([0, 0, 0, 1])],
    field(Buffer.concat([type, field(open)])),
    field(Buffer.concat([content, padding])),
  ]);
  return `-----BEGIN OPENSSH PRIVATE KEY-----\n${bytes.toString('base64')}\n-----END OPENSSH PRIVATE KEY-----`;
}

/** A field of OpenSSH's format: the length, then the bytes. */
function field(value: string | Buffer): Buffer {
  const bytes = typeof value === 'string' ? Buffer.from(value) : value;
  const length = Buffer.alloc(4);
  length.writeUInt32BE(bytes.length);
  return Buffer.concat([length, bytes]);
}
