import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readPrivateKey } from './private_key';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-keys-'));
});
afterAll(() => rmSync(folder, { recursive: true }));

test.each([
  ['RSA', ['-pkeyopt', 'rsa_keygen_bits:2048']],
  ['EC', ['-pkeyopt', 'ec_paramgen_curve:P-384']],
  ['ED25519', []],
])('a key of type %s as OpenSSL writes it, open and locked', (type, options) => {
  const file = join(folder, type);
  execFileSync('openssl', ['genpkey', '-algorithm', type, ...options, '-out', file], { stdio: 'ignore' });
  const text = readFileSync(file, 'utf8');
  expect(text).toContain('BEGIN PRIVATE KEY');
  const key = readPrivateKey(text, '');
  const data = Buffer.from('signed');
  expect(key.verify(data, key.sign(data))).toBe(true);
  const locked = execFileSync('openssl', ['pkcs8', '-topk8', '-in', file, '-passout', 'pass:secret'], {
    encoding: 'utf8',
  });
  expect(readPrivateKey(locked, 'secret').getPublicSSH()).toEqual(key.getPublicSSH());
  for (const wrong of ['', 'other']) {
    expect(() => readPrivateKey(locked, wrong)).toThrow(/^Cannot parse privateKey: \S/);
  }
});
