import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readPrivateKey } from './private_key';
import { unlockKey, withOpenKey } from './unlocked_keys';

const baseLogin = { host: '', port: 22, username: '', keepaliveIntervalMs: 0, keepaliveCountMax: 0 };

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-keys-'));
});
afterAll(() => rmSync(folder, { recursive: true }));

test.each(['ed25519', 'ecdsa', 'rsa'])(
  'a locked key of type %s is unlocked once, or refused',
  async (type) => {
    const file = join(folder, type);
    // One round of the work that makes guessing the passphrase slow, to save time.
    execFileSync('ssh-keygen', ['-q', '-t', type, '-a', '1', '-N', 'secret', '-f', file]);
    const login = { ...baseLogin, privateKey: readFileSync(file, 'utf8'), passphrase: 'secret' };
    await unlockKey(login);
    const { privateKey = '', passphrase } = withOpenKey(login);
    expect(passphrase).toBeUndefined();
    const publicHalf = readFileSync(`${file}.pub`, 'utf8');
    expect(() => readPrivateKey(publicHalf)).toThrow('这是公钥');
    const [, openKey = ''] = publicHalf.split(' ');
    expect(readPrivateKey(privateKey).getPublicSSH().toString('base64')).toBe(openKey);
    const wrong = { ...login, passphrase: 'other' };
    await unlockKey(wrong);
    expect(() => withOpenKey(wrong)).toThrow('私钥密码不正确');
  },
);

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
  const refusals = { '': '请填写私钥密码', other: '私钥密码不正确' };
  for (const [wrong, refusal] of Object.entries(refusals)) {
    expect(() => readPrivateKey(locked, wrong)).toThrow(refusal);
  }
});

test('a key behind the name of its curve is read, also with spaces around its lines; one in the form of PuTTY that is not says what to do', () => {
  const text = execFileSync('openssl', ['ecparam', '-name', 'prime256v1', '-genkey'], { encoding: 'utf8' });
  expect(text).toContain('BEGIN EC PARAMETERS');
  for (const copied of [text, text.replaceAll(/^|$/gm, '  ')])
    expect(readPrivateKey(copied).type).toBe('ecdsa-sha2-nistp256');
  expect(() => readPrivateKey('PuTTY-User-Key-File-3: ssh-ed25519\nEncryption: none\n')).toThrow('PuTTYgen');
});
