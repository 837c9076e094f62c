import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SSHKeyLoader } from './key_loader';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'kv-home-'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('USERPROFILE', home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

test('finds the default key by preference, a named one under the home folder, and says which is missing', async () => {
  expect(await SSHKeyLoader.loadPrivateKey('')).toBeNull();
  mkdirSync(join(home, '.ssh'));
  writeFileSync(join(home, '.ssh/id_rsa'), 'rsa');
  writeFileSync(join(home, '.ssh/id_ed25519'), 'ed25519');
  expect(await SSHKeyLoader.loadPrivateKey()).toBe('ed25519');
  expect(await SSHKeyLoader.loadPrivateKey('~/.ssh/id_rsa')).toBe('rsa');
  const missing = join(home, 'work');
  await expect(SSHKeyLoader.loadPrivateKey('~work')).rejects.toThrow(`私钥文件不存在：${missing}`);
});
