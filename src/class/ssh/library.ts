import crypto from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createRequire, Module } from 'node:module';
import { lazy } from '../../common/lazy';
import { AgreedGroup } from './agreed_group';
import { passOverGreetings } from './login_greeting';

/** After a large input without echo OpenSSH sends packets of up to 256 KB. The library refuses what is longer than this. */
const PACKET_LIMIT = 'MAX_PACKET_SIZE = 35000';
const LARGER_LIMIT = 'MAX_PACKET_SIZE = 300000';

/**
 * The SSH library. Where a server chooses the group of a key exchange, the library has Node check the prime, and
 * never looks at the outcome; meanwhile no terminal would move. It takes Node's functions once, when it is
 * loaded, and gets a group without that check. Most starts open no connection, and none waits for its many files.
 */
export const ssh2 = lazy(load);

function load(): typeof import('ssh2') {
  const { createDiffieHellman } = crypto;
  try {
    Object.assign(crypto, {
      createDiffieHellman: (prime: Buffer, generator: Buffer) => new AgreedGroup(prime, generator),
    });
    const require = createRequire(import.meta.url);
    takeLargePackets(require);
    passOverGreetings(require('ssh2/lib/protocol/SFTP.js').SFTP);
    return require('ssh2');
  } finally {
    Object.assign(crypto, { createDiffieHellman });
  }
}

/**
 * The limit is a constant of a module and can't be changed from outside, so the module is loaded from a
 * changed text.
 */
function takeLargePackets(require: NodeJS.Require): void {
  const path = require.resolve('ssh2/lib/protocol/crypto.js');
  const source = readFileSync(path, 'utf8');
  if (!source.includes(PACKET_LIMIT)) throw new Error('The SSH library has another limit for packets.');
  const loaded = new Module(path) as NodeJS.Module & { _compile(source: string, path: string): void };
  loaded.filename = path;
  loaded.paths = require.resolve.paths(path) ?? [];
  require.cache[path] = loaded;
  loaded._compile(source.replace(PACKET_LIMIT, LARGER_LIMIT), path);
  loaded.loaded = true;
}
