/*
 * Checks how known host keys are stored, matched, withdrawn and forgotten, and how a key is judged
 * for an address. Most tests use a `KnownHosts` on a file in a temporary folder, which they also
 * write directly or through `ssh-keygen`, as another program would. The lookup in a thread is
 * tested on `HashedNames` alone, and the last test uses the shared store, for which it has to open
 * handles.
 */
import { execFileSync } from 'node:child_process';
import { createHmac } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openHandles } from '../../../test/peers/handles';
import { HashedNames } from './hashed_names';
import { ChangedHostKeyError, isKnownHostKey } from './host_keys';
import { KnownHosts, knownHosts } from './known_hosts';

const KEY = 'AAAAC3NzaC1lZDI1NTE5AAAAIFkcssdvppq5Aqup9e5vqNQoFS53TlSiLXg5iN6h48ZL';
const key = Buffer.from(KEY, 'base64');

let folder: string;
let file: string;
let store: KnownHosts;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-known-'));
  file = join(folder, 'known_hosts');
  // The file doesn't exist yet, which counts as an empty store.
  store = new KnownHosts(file);
});
afterEach(() => rmSync(folder, { recursive: true }));

// Each row has the names in the file, the address looked up, and whether the key is found. Port 22
// gives the bare name in lower case, any other port gives "[web.example]:2222", so an entry
// without a port doesn't cover 2222.
test.each([
  ['web.example', { host: 'Web.Example', port: 22 }, true],
  ['web.example', { host: 'web.example', port: 2222 }, false],
  ['[web.example]:2222', { host: 'web.example', port: 2222 }, true],
  ['db,web.example', { host: 'web.example', port: 22 }, true],
  ['*.example,!db.example', { host: 'web.example', port: 22 }, true],
  ['*.example,!db.example', { host: 'db.example', port: 22 }, false],
  ['web.example', { host: 'webxexample', port: 22 }, false],
  ['#web.example', { host: '#web.example', port: 22 }, false],
  ['@cert-authority web.example', { host: 'web.example', port: 22 }, false],
])('%s and %o: %s', (hosts, address, known) => {
  writeFileSync(file, `${hosts} ssh-ed25519 ${KEY} comment\n`);
  expect(store.find(address)).toEqual(known ? [{ type: 'ssh-ed25519', key, revoked: false }] : []);
});

test('reads hashed names, and writes what ssh-keygen reads', () => {
  store.add({ host: 'web.example', port: 2222 }, key);
  store.add({ host: 'db.example', port: 22 }, key);
  expect(
    execFileSync('ssh-keygen', ['-F', '[web.example]:2222', '-f', file], { encoding: 'utf8' }),
  ).toContain(KEY);
  execFileSync('ssh-keygen', ['-H', '-f', file], { stdio: 'ignore' });
  // Shows that the names really are hashed now, so the searches below have to go through the
  // hashes.
  expect(readFileSync(file, 'utf8')).not.toContain('example');
  expect(store.find({ host: 'web.example', port: 2222 })).toHaveLength(1);
  // Whole lines are removed, and each name has its own, so the key of db.example stays.
  store.forget({ host: 'web.example', port: 2222 });
  expect(store.find({ host: 'web.example', port: 2222 })).toEqual([]);
  expect(store.find({ host: 'db.example', port: 22 })).toHaveLength(1);
});

test('a key that another program adds or withdraws counts at once', () => {
  const address = { host: 'web.example', port: 22 };
  expect(store.find(address)).toEqual([]);
  writeFileSync(file, `web.example ssh-ed25519 ${KEY}\n`);
  expect(store.find(address)).toMatchObject([{ revoked: false }]);
  writeFileSync(file, `@revoked web.example ssh-ed25519 ${KEY}\n`);
  expect(store.find(address)).toMatchObject([{ revoked: true }]);
});

test('hashed names are tried in a thread, and what it has found is not tried again', async () => {
  const hashes = ['web.example', 'db.example'].map((name) => {
    const hash = createHmac('sha1', 'salt').update(name).digest('base64');
    return `|1|${Buffer.from('salt').toString('base64')}|${hash}`;
  });
  // A copy, because `names.hashes` is emptied below while `hashes` is still needed for the
  // comparison.
  const names = new HashedNames([...hashes]);
  // The second lookup of web.example joins the first one instead of sending the name again.
  const looked = ['web.example', 'web.example', 'db.example'].map((name) => names.lookUp(name));
  // The thread got its own copy of the hashes when it started. From here on `find` could find
  // nothing by itself, so the results below must come from the thread.
  names.hashes.length = 0;
  await Promise.all(looked);
  expect([names.find('web.example'), names.find('db.example')]).toEqual(hashes.map((hash) => [hash]));
});

test('one private address behind two roads is two servers; a public one is the same everywhere', () => {
  const handles = openHandles();
  const [here, there, stranger] = ['here', 'there', 'stranger'].map((name) =>
    Buffer.concat([Buffer.from('\0\0\0\x0bssh-ed25519'), Buffer.from(name)]),
  ) as [Buffer, Buffer, Buffer];
  const direct = { host: '192.168.1.1', port: 22 };
  const behind = { ...direct, road: 'jump.example:22' };
  knownHosts().add(direct, here);
  expect(isKnownHostKey(behind, here)).toBe(true);
  expect(isKnownHostKey(behind, there)).toBe(false);
  knownHosts().add(behind, there);
  expect(isKnownHostKey(behind, there)).toBe(true);
  expect(isKnownHostKey({ ...direct, road: 'other.example:22' }, there)).toBe(false);
  // Now this road has a key of its own, so a third key counts as a change.
  expect(() => isKnownHostKey(behind, stranger)).toThrow(ChangedHostKeyError);
  expect(() => isKnownHostKey(direct, there)).toThrow(ChangedHostKeyError);

  const web = { host: 'web.example', port: 22 };
  knownHosts().add(web, here);
  // The road isn't part of a public host's name, so the key stored for the direct way applies here
  // too.
  expect(() => isKnownHostKey({ ...web, road: 'jump.example:22' }, there)).toThrow(ChangedHostKeyError);
  handles.close();
});
