/*
 * These tests drive the profile service through its public methods, against a document held in
 * memory and a made-up machine. On the Linux machine the shells are real files in a temporary
 * folder, so removing or linking a file changes what the service finds. The Windows machine is
 * simulated entirely, with WSL's answer kept in an object that a test can replace between calls.
 * Most cases change the machine or the store and then list again, comparing names, defaults and
 * the number of writes.
 */
import { mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { LocalPathFileSystem } from '../../../local/path_check';
import type { LocalPlatform, LocalProfile, LocalShell } from '../../../types/local_profile';
import type { LocalTerminalProfileList } from '../../../types/local_terminal';
import type { LocalWslDiscovery } from '../../../types/local_wsl';
import type { ProfileMachine } from './profile_check';
import { LocalTerminalProfiles } from './profiles';

let folder = '';
// Each test gets its own folder, since several of them delete or add shells. The path is resolved
// first because the service works with real paths.
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-profiles-')));
});
afterEach(() => rmSync(folder, { recursive: true }));

const caller = new AbortController().signal;

/** The device's document, which counts its writes. */
class MemoryStore {
  /**
   * Kept as JSON text, so each read gives fresh objects and a change to them can't reach the
   * document. Undefined stands for a device without a document, which differs from a stored null.
   */
  text: string | undefined;
  writes = 0;
  broken = false;
  get = () => (this.text === undefined ? undefined : JSON.parse(this.text));
  set = (_: string, value: unknown) => {
    // The error is thrown before the text is touched, so a failed write leaves the old document
    // and the count as they were.
    if (this.broken) throw Object.assign(new Error('full'), { code: 'ENOSPC' });
    this.text = JSON.stringify(value);
    this.writes += 1;
  };
}

/**
 * May be called again for the same name; it then writes the same file anew.
 */
const shellFile = (name: string) => {
  const path = join(folder, name);
  writeFileSync(path, '#!/bin/sh\n', { mode: 0o755 });
  return path;
};

/** A Linux machine whose shells are in the test's folder. */
function machine(names: string[], homeDirectory = () => folder) {
  // The array is handed out as it is, and the candidates function returns that same array, so a
  // shell pushed by a test is seen by the next search.
  const shells = names.map((name) => ({ name, shell: 'posix' as const, executable: shellFile(name) }));
  const store = new MemoryStore();
  const profiles = new LocalTerminalProfiles({
    store,
    platform: 'linux',
    homeDirectory,
    candidates: () => shells,
  });
  return { store, profiles, shells };
}

/**
 * The arguments are part of what makes two profiles the same shell, so a test that needs several
 * profiles of one program has to vary them.
 */
const custom = (executable: string, change: Partial<LocalProfile> = {}): LocalProfile => ({
  name: 'own',
  platform: 'linux',
  shell: 'custom',
  executable,
  args: [],
  directory: null,
  environment: 'inherit',
  allowlist: [],
  enabled: true,
  ...change,
});

const names = ({ profiles }: LocalTerminalProfileList) => profiles.map(({ name }) => name);
const defaultOf = ({ profiles }: LocalTerminalProfileList) =>
  profiles.filter(({ isDefault }) => isDefault).map(({ name }) => name);

test('a new device gets its shells once, the first as default, and later looks write nothing', async () => {
  const { store, profiles } = machine(['one', 'two']);
  // Both calls meet a device without a document at the same time. They must agree on one id, and
  // the single write counted below shows that the setup ran once.
  const [id, list] = await Promise.all([profiles.getDeviceId(caller), profiles.list(caller)]);
  expect(list.deviceId).toBe(id);
  expect([names(list), defaultOf(list)]).toEqual([['one', 'two'], ['one']]);
  // The second argument asks for a new search. It finds the same shells, so nothing is written.
  expect(await profiles.list(caller, true)).toEqual(list);
  expect(store.writes).toBe(1);
  expect(Object.keys(store.get())).toEqual(['schemaVersion', 'deviceId', 'profiles', 'defaultProfileId']);
});

test('on a full disk a new device has its shells all the same, and keeps them once there is room', async () => {
  const { store, profiles } = machine(['one']);
  store.broken = true;
  const { deviceId } = await profiles.list(caller);
  const lease = await profiles.captureForSession(null, caller);
  // The id equals that of the earlier list although no write succeeded, so it must have been kept
  // in memory between the calls.
  expect([lease.profile.name, lease.deviceId]).toEqual(['one', deviceId]);
  store.broken = false;
  // An ordinary list is enough to store what couldn't be written before, under the same device id.
  await profiles.list(caller);
  expect(store.get()).toMatchObject({ deviceId });
});

test('two names of one program are one shell, and a shell that was installed since comes when asked', async () => {
  const { profiles, shells } = machine(['one']);
  // The alias is added before the first search, and its real path is that of the first shell. It
  // therefore adds no profile, and the name found first stays.
  symlinkSync('one', join(folder, 'alias'));
  shells.push({ name: 'alias', shell: 'posix', executable: join(folder, 'alias') });
  expect(names(await profiles.list(caller))).toEqual(['one']);
  shells.push({ name: 'new', shell: 'posix', executable: shellFile('new') });
  // Without the request for a search the stored profiles are listed, so the new shell appears in
  // the next call alone.
  expect(names(await profiles.list(caller))).toEqual(['one']);
  expect(names(await profiles.list(caller, true))).toEqual(['one', 'new']);
});

test('what a person has changed stays through a new search', async () => {
  const { profiles } = machine(['one', 'two']);
  const [first] = (await profiles.list(caller)).profiles;
  // The name, arguments and enabled flag all differ from what a search would produce, so any of
  // them being reset would show in the comparison at the end.
  const changed = custom(first?.executable ?? '', {
    name: 'mine',
    shell: 'posix',
    args: ['-x'],
    enabled: false,
  });
  const saved = await profiles.update(first?.id, { profile: changed, setAsDefault: false }, caller);
  // The changed profile was the default. Once it is switched off it can't remain so, and the next
  // usable one takes over.
  expect(defaultOf(saved)).toEqual(['two']);
  expect(await profiles.list(caller, true)).toEqual(saved);
});

test('the default goes to the next usable shell, and never to one that cannot start', async () => {
  const { profiles, shells } = machine(['one', 'two']);
  const own = shellFile('own');
  const created = await profiles.create({ profile: custom(own), setAsDefault: true }, caller);
  expect([names(created), defaultOf(created)]).toEqual([['one', 'two', 'own'], ['own']]);
  const { id } = created.profiles[2] ?? {};
  // The program disappears while its profile stays stored. The list must keep showing that
  // profile, with the reason why it can't start.
  rmSync(own);
  const list = await profiles.list(caller);
  // The first usable profile in the order of the list takes over, not the one nearest to the old
  // default.
  expect(defaultOf(list)).toEqual(['one']);
  expect(list.profiles[2]?.availability).toEqual({ status: 'unavailable', code: 'LOCAL_FILE_NOT_FOUND' });
  await expect(profiles.setDefault(id, caller)).rejects.toMatchObject({ code: 'LOCAL_PROFILE_UNAVAILABLE' });
  // A profile whose program has gone can still be switched off.
  await profiles.update(id, { profile: custom(own, { enabled: false }), setAsDefault: false }, caller);
  for (const { executable } of shells) rmSync(executable);
  // With no usable shell left the default is null, although the profiles themselves are still
  // there.
  expect((await profiles.list(caller)).defaultProfileId).toBeNull();
});

test('a profile in use stays, and its terminal keeps what it started with', async () => {
  const { profiles } = machine(['one']);
  // Null asks for the default profile. Until the lease is released the profile counts as in use,
  // which blocks removal but not changes.
  const lease = await profiles.captureForSession(null, caller);
  const { id, executable } = lease.profile;
  await expect(profiles.remove(id, caller)).rejects.toMatchObject({ code: 'LOCAL_PROFILE_IN_USE' });
  await profiles.update(id, { profile: custom(executable, { name: 'new' }), setAsDefault: false }, caller);
  // The lease holds a copy of the profile from the moment of capture, so the update in between
  // doesn't reach it.
  expect(lease.profile.name).toBe('one');
  lease.release();
  // A second release must do no harm, since a caller may release again while cleaning up.
  lease.release();
  expect(names(await profiles.remove(id, caller))).toEqual([]);
  await expect(profiles.remove(id, caller)).rejects.toMatchObject({ code: 'LOCAL_PROFILE_NOT_FOUND' });
  await expect(profiles.captureForSession(null, caller)).rejects.toMatchObject({
    code: 'LOCAL_PROFILE_DEFAULT_REQUIRED',
  });
});

test('saves that are issued at once all count', async () => {
  const { store, profiles } = machine(['one']);
  await profiles.list(caller);
  const own = shellFile('own');
  // Different arguments make eight distinct profiles out of one program. Were the saves not run
  // one after another, several would start from the same document and overwrite each other.
  const saves = Array.from({ length: 8 }, (_, index) =>
    profiles.create({ profile: custom(own, { args: [String(index)] }), setAsDefault: true }, caller),
  );
  const lists = await Promise.all(saves);
  // Each answer includes the saves before it: one found shell plus the first save gives 2, and the
  // eighth gives 9. The writes add up the same way, one for the setup and eight for the saves.
  expect(lists.map(({ profiles }) => profiles.length)).toEqual([2, 3, 4, 5, 6, 7, 8, 9]);
  expect(store.writes).toBe(9);
});

test('a write that fails, a caller that goes and a dead disk change nothing', async () => {
  const page = new AbortController();
  let looks = Number.POSITIVE_INFINITY;
  const { store, profiles } = machine(['one'], () => {
    // Infinity minus one is still Infinity, so nothing happens until a test sets a number. With 4,
    // the fourth lookup of the home folder reaches 0 and aborts; later lookups go below zero and
    // don't abort again.
    looks -= 1;
    if (looks === 0) page.abort(new Error('gone'));
    return folder;
  });
  await profiles.list(caller);
  // The raw text is compared later, so even a rewrite with other contents in one field would be
  // noticed.
  const before = store.text;
  const create = (signal: AbortSignal) =>
    profiles.create({ profile: custom(shellFile('own')), setAsDefault: true }, signal);
  store.broken = true;
  await expect(create(caller)).rejects.toMatchObject({ code: 'LOCAL_STATE_WRITE_FAILED' });
  store.broken = false;
  // The page goes during the last check before the write.
  looks = 4;
  await expect(create(page.signal)).rejects.toThrow('gone');
  expect(store.text).toBe(before);
  // The same profile can be created now, and it appears once, so neither failed attempt left a
  // trace in memory.
  expect(names(await create(caller))).toEqual(['one', 'own']);
});

// The first row is a stored null, which mustn't be taken for a missing document: that would set up
// a new device over the record.
test.each(['null', '{}', '{"schemaVersion":2}'])(
  'the damaged record %s is reported and kept',
  async (text) => {
    const { store, profiles } = machine(['one']);
    store.text = text;
    // A search is asked for here, as that is the call most likely to write. It has to fail before
    // it does.
    await expect(profiles.list(caller, true)).rejects.toMatchObject({ code: 'LOCAL_STATE_INVALID' });
    await expect(profiles.getDeviceId(caller)).rejects.toMatchObject({ code: 'LOCAL_STATE_INVALID' });
    expect(store.text).toBe(text);
  },
);

const LAUNCHER = 'C:\\Windows\\System32\\wsl.exe';
const ready = (...distributions: string[]): LocalWslDiscovery => ({
  status: 'ready',
  executable: LAUNCHER,
  distributions: distributions.map((name) => ({ name, version: 2, isDefault: false })),
  versionInfo: 'available',
  launchSupported: true,
});

/** A Windows machine; `links` leads from one path to another. */
function windows(links: Record<string, string> = {}) {
  const store = new MemoryStore();
  const root = 'C:\\Program Files';
  const candidate = (name: string, shell: LocalShell, executable: string, trustedRoot: string) => ({
    name,
    shell,
    executable,
    trustedRoot,
  });
  const fileSystem: LocalPathFileSystem = {
    // A path without a link resolves to itself, so by default each program stays where its
    // candidate says.
    realpath: async (path) => links[path] ?? path,
    // The ending alone tells files from folders, which is enough because all programs here end in
    // .exe and no folder does.
    stat: async (path) => ({
      isFile: () => path.endsWith('.exe'),
      isDirectory: () => !path.endsWith('.exe'),
    }),
    access: async () => undefined,
  };
  // The answer sits inside an object so that a test can replace it after the service was built;
  // discovery reads it anew at every call.
  const state = { wsl: ready('Ubuntu', 'Debian 中文') as LocalWslDiscovery };
  const dependencies: ProfileMachine & { store: MemoryStore } = {
    store,
    platform: 'win32' as LocalPlatform,
    fileSystem,
    homeDirectory: () => 'C:\\Users\\test',
    // The order matters: the first usable profile becomes the default, so PowerShell is expected
    // wherever a default falls back.
    candidates: () => [
      candidate('PowerShell', 'powershell', `${root}\\PowerShell\\7\\pwsh.exe`, root),
      candidate('CMD', 'cmd', 'C:\\Windows\\System32\\cmd.exe', 'C:\\Windows'),
    ],
    discoverWsl: async () => state.wsl,
  };
  return { state, profiles: new LocalTerminalProfiles(dependencies) };
}

test('a program that is a link out of its trusted folder is no shell of the system', async () => {
  const pwsh = 'C:\\Program Files\\PowerShell\\7\\pwsh.exe';
  const sound = await windows().profiles.list(caller);
  expect(names(sound)).toEqual(['PowerShell', 'CMD', 'WSL · Ubuntu', 'WSL · Debian 中文']);
  // The real path now lies outside C:\Program Files, the candidate's trusted root, so PowerShell
  // is left out while the other shells are found as before.
  const linked = await windows({ [pwsh]: 'C:\\Users\\test\\Downloads\\pwsh.exe' }).profiles.list(caller);
  expect(names(linked)).toEqual(['CMD', 'WSL · Ubuntu', 'WSL · Debian 中文']);
});

test('a passing failure of WSL keeps a default there, a distribution that has gone does not', async () => {
  const { state, profiles } = windows();
  const { profiles: found } = await profiles.list(caller);
  const ubuntu = found.find(({ distribution }) => distribution === 'Ubuntu');
  expect(defaultOf(await profiles.setDefault(ubuntu?.id, caller))).toEqual(['WSL · Ubuntu']);
  // A query that timed out says nothing about which distributions exist, so the default is left
  // where it is.
  state.wsl = { status: 'unavailable', executable: LAUNCHER, code: 'LOCAL_WSL_QUERY_TIMEOUT' };
  expect(defaultOf(await profiles.list(caller))).toEqual(['WSL · Ubuntu']);
  // This answer is complete and lacks Ubuntu, so the distribution is known to be gone and the
  // default moves on.
  state.wsl = ready('Debian 中文');
  const list = await profiles.list(caller);
  expect(defaultOf(list)).toEqual(['PowerShell']);
  // The profile stays in the list, marked as unavailable, instead of being removed along with its
  // distribution.
  expect(list.profiles.find(({ id }) => id === ubuntu?.id)?.availability).toEqual({
    status: 'unavailable',
    code: 'LOCAL_WSL_DISTRIBUTION_NOT_FOUND',
  });
});
