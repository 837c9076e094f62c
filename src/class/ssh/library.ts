import crypto from 'node:crypto';
import { createRequire } from 'node:module';
import { AgreedGroup } from './agreed_group';
import { passOverGreetings } from './login_greeting';

/**
 * The SSH library. Where a server chooses the group of a key exchange, the library has Node check the prime, and
 * never looks at the outcome; meanwhile no terminal would move. It takes Node's functions once, when it is
 * loaded, and gets a group without that check.
 */
export const ssh2 = load();

function load(): typeof import('ssh2') {
  const { createDiffieHellman } = crypto;
  try {
    Object.assign(crypto, {
      createDiffieHellman: (prime: Buffer, generator: Buffer) => new AgreedGroup(prime, generator),
    });
    const require = createRequire(import.meta.url);
    passOverGreetings(require('ssh2/lib/protocol/SFTP.js').SFTP);
    return require('ssh2');
  } finally {
    Object.assign(crypto, { createDiffieHellman });
  }
}
