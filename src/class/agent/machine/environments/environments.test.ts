/*
 * Runs the registry of environments against real files in a temporary folder and a real store on
 * disk, with the searches and capability checks replaced where a test must steer them. A registry
 * opened on the same store knows the saved records but has no proof that anything works, which is
 * how a restart is played. Work can be held at a chosen point, so that callers leave, limits pass
 * or files change while it runs. The tests go from what is remembered, to shared searches, to
 * trials of one environment, and end with WSL distributions, whose launcher and guest are steered
 * by the test.
 */
import { setMaxListeners } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import { JsonStore } from '../../../storage/json_store';
import { discoverLocalAgentEnvironments } from './discovery';
import type { WslProof } from './environment_catalogue';
import { LocalAgentEnvironmentError } from './environment_errors';
import type { LocalAgentEnvironmentObservation } from './environment_records';
import { type EnvironmentRegistryDependencies, LocalAgentEnvironmentRegistry } from './environments';
import { type ShellMachine, systemFiles } from './native_shells';
import { launcherFingerprintOf } from './wsl_environment';

const KEY = 'localAgentExecution';
const deviceId = '11111111-1111-4111-8111-111111111111';
const CAPABILITIES: AgentCapability[] = ['resource.context', 'command.exec'];

let folder = '';
let store: JsonStore;
/**
 * Passes writes on to the real store, so that a test can count them or make one fail.
 */
const write = vi.fn<JsonStore['set']>();
beforeEach(() => {
  // The temporary folder may be reached through a link, so the expected paths are built from the
  // resolved one.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-environments-')));
  mkdirSync(join(folder, 'bin'));
  // Each test begins with `sh` alone, which `findOne` relies on. `zsh` is a candidate too, but is
  // missing until a test puts it there.
  put('sh');
  store = openStore();
  // Bound before `store.set` is replaced, or the mock would end up calling itself.
  const set = store.set.bind(store);
  write.mockReset().mockImplementation(set);
  store.set = write;
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Opens the same file afresh, so it shows what has reached the disk. Its writes don't pass through
 * `write` and aren't counted.
 */
const openStore = () => new JsonStore({ file: join(folder, 'device-state.json'), defaults: {} });
/**
 * The mode counts only when the file is created. Writing new content later keeps the file
 * executable.
 */
const put = (family: string, content = '') =>
  writeFileSync(join(folder, 'bin', family), content, { mode: 0o755 });

const machine: ShellMachine = {
  platform: 'linux',
  pathTimeoutMs: 20_000,
  candidates: () =>
    (['zsh', 'sh'] as const).map((family) => {
      const trustedRoot = join(folder, 'bin');
      return { label: family, family, executable: join(trustedRoot, family), trustedRoot };
    }),
};
const nativeSupport = async (): Promise<AgentCapability[] | null> => CAPABILITIES;
/**
 * A change that is given as `undefined` still replaces the default, which is how a test takes
 * `nativeSupport` away.
 */
const open = (changes: Partial<EnvironmentRegistryDependencies> = {}) =>
  new LocalAgentEnvironmentRegistry({ ...machine, store, deviceId, nativeSupport, ...changes });

const caller = new AbortController().signal;
// Many calls listen to this signal, as to that of a page.
setMaxListeners(0, caller);
const list = (registry: LocalAgentEnvironmentRegistry) => registry.listEnvironments(caller);
/**
 * Compares the `code` field, where `toThrow` looks for a part of the message.
 */
const fails = (code: string) => expect.objectContaining({ code });

const raise = () => {
  throw new Error('disk full');
};

/** The one environment that the registry finds. */
async function findOne(registry: LocalAgentEnvironmentRegistry) {
  const { environments } = await list(registry);
  const [environment, ...others] = environments;
  if (!environment || others.length > 0) throw new Error('not one environment');
  return environment;
}

/** Work that tells when it has begun, and waits until the test releases it. */
function held<T>(work: () => Promise<T>) {
  const [released, release] = signpost();
  const [begun, begin] = signpost();
  const run = vi.fn(async (..._: unknown[]) => {
    begin();
    await released;
    return work();
  });
  return { run, release, begun };
}

/**
 * The promise runs its callback at once, so `reach` is already the real resolver when the pair is
 * returned.
 */
function signpost(): [reached: Promise<void>, reach: () => void] {
  let reach = () => {};
  const reached = new Promise<void>((resolve) => {
    reach = resolve;
  });
  return [reached, reach];
}

/**
 * Listens to the lasting `caller` and not to the signal of the search, so giving up a search
 * doesn't stop it.
 */
const discover = (): Promise<LocalAgentEnvironmentObservation[]> =>
  discoverLocalAgentEnvironments(machine, caller);

describe('what is remembered', () => {
  test('an environment is the same after a restart, and ready once it was tried again', async () => {
    put('zsh');
    const registry = open();
    const first = await list(registry);
    expect(first.environments.map(({ label, availability }) => [label, availability])).toEqual([
      ['zsh', 'ready'],
      ['sh', 'ready'],
    ]);
    const sh = first.environments[1];
    if (!sh) throw new Error('no sh');
    // On Linux, sh goes ahead of zsh.
    expect(first.defaultEnvironmentId).toBe(sh.ref.environmentId);
    // What an environment can do is proved anew by each registry and never stored.
    expect(readFileSync(join(folder, 'device-state.json'), 'utf8')).not.toContain('command.exec');

    const next = open({ store: openStore() });
    const unproved = { availability: 'unavailable', capabilities: [] };
    const unavailableCode = 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE';
    // The record is known after the restart, but without a trial it counts as unavailable.
    expect(next.getEnvironment(sh.ref, caller)).toEqual({ ...sh, ...unproved, unavailableCode });
    expect(await list(next)).toEqual(first);
    // With nothing to prove a capability no environment is ready, so there is no default either.
    expect(await list(open({ nativeSupport: undefined }))).toMatchObject({ defaultEnvironmentId: null });
    // The first listing wrote the records. The last one found the same state in this store and had
    // no reason to write.
    expect(write).toHaveBeenCalledTimes(1);

    // An environment id is a well-formed UUID, so this reference is refused for naming another
    // device and not for its form.
    const foreign = { ...sh.ref, deviceId: sh.ref.environmentId };
    expect(() => next.getEnvironment(foreign, caller)).toThrow('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
  });

  test('a changed shell keeps its id, and one that has gone never gives it to another', async () => {
    const registry = open();
    const { ref } = await findOne(registry);
    put('sh', 'changed');
    // New content changes the fingerprint, which raises the revision from 1 to 2 under the same
    // ids.
    expect(await findOne(registry)).toMatchObject({ ref, revision: 2 });
    rmSync(join(folder, 'bin/sh'));
    // Going away counts as one change, from 2 to 3. The second look finds the record already
    // marked as gone and leaves the revision at 3.
    for (let look = 0; look < 2; look += 1) {
      const unavailableCode = 'LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE';
      expect(await findOne(registry)).toMatchObject({ ref, revision: 3, unavailableCode, capabilities: [] });
    }
    put('sh');
    const found = await findOne(registry);
    // The same path with the same content as at first is still registered as new: fresh ids, and
    // revision 1 again.
    expect(found).toMatchObject({ revision: 1, availability: 'ready' });
    expect(found.ref).not.toEqual(ref);
  });

  test('a record that breaks a rule is never written over', async () => {
    await list(open());
    const state = store.get<Record<string, unknown> & { environments: [Record<string, unknown>] }>(KEY);
    const [record] = state.environments;
    // Together these make a valid second record that differs from the first in all but `shellId`,
    // so the shared shell id is what must be refused.
    const others = { environmentId: deviceId, identity: '/other', executable: '/other' };
    // Each entry breaks one rule of an otherwise valid state. `workspaceRoot` is a field too many,
    // 2 ** 53 is just beyond the safe integers, and `cmd` is no shell of Linux.
    for (const damaged of [
      { ...state, schemaVersion: 2 },
      { ...state, deviceId: record.environmentId },
      { ...state, platform: 'darwin' },
      { ...state, workspaceRoot: '/' },
      ...[null, 0, 1.5, '1', 2 ** 53].map((authorizationEpoch) => ({ ...state, authorizationEpoch })),
      { ...state, environments: [record, record] },
      { ...state, environments: [record, { ...record, ...others }] },
      { ...state, environments: [{ ...record, identity: '/other' }] },
      { ...state, environments: [{ ...record, shellFamily: 'cmd' }] },
      { ...state, environments: [{ ...record, fingerprint: 'A'.repeat(64) }] },
      { ...state, environments: [{ ...record, revision: 0 }] },
    ]) {
      store.set(KEY, damaged);
      // The damaged state was itself stored through `write`, so that call must be forgotten before
      // the registry is watched.
      write.mockClear();
      const registry = open();
      await expect(list(registry)).rejects.toThrow('LOCAL_AGENT_INTERNAL_ERROR');
      expect(() => registry.getAuthorizationEpoch(caller)).toThrow('LOCAL_AGENT_INTERNAL_ERROR');
      expect(() => registry.advanceAuthorizationEpoch(caller)).toThrow('LOCAL_AGENT_INTERNAL_ERROR');
      expect(write).not.toHaveBeenCalled();
    }
  });

  test('a revocation counts once it is on the disk, and outlives a search that was going on', async () => {
    const search = held(discover);
    const registry = open({ discover: search.run });
    const listing = list(registry);
    await search.begun;
    expect(registry.getAuthorizationEpoch(caller)).toBe(1);
    // The epoch is raised while the search is held. If the search then saved the state it had seen
    // at its start, it would put the epoch back to 1.
    expect([1, 2].map(() => registry.advanceAuthorizationEpoch(caller))).toEqual([2, 3]);
    search.release();
    await listing;
    expect(open({ store: openStore() }).getAuthorizationEpoch(caller)).toBe(3);

    // A store that fails, and one that keeps nothing.
    for (const set of [raise, () => undefined]) {
      // The first store throws. The second returns normally but holds nothing new, which is
      // noticed only because the value is read back after writing.
      write.mockImplementationOnce(set);
      expect(() => registry.advanceAuthorizationEpoch(caller)).toThrow('LOCAL_AGENT_INTERNAL_ERROR');
    }
    // Neither failed attempt has moved the epoch, in memory or in the store.
    expect(registry.getAuthorizationEpoch(caller)).toBe(3);
  });

  test('the first form of the record, without an epoch, is read as it was meant', async () => {
    const before = await list(open());
    // The older form has the same schema version, so it is told apart by its fields alone.
    const { authorizationEpoch: _, ...first } = store.get<Record<string, unknown>>(KEY);
    store.set(KEY, first);
    const registry = open();
    expect(registry.getAuthorizationEpoch(caller)).toBe(1);
    expect(await list(registry)).toEqual(before);
    // The listing finds the same environments but still writes, because the stored form lacks the
    // epoch.
    expect(store.get(KEY)).toEqual({ ...first, authorizationEpoch: 1 });
  });
});

describe('searches', () => {
  test('who asks at the same time shares one, and who leaves ends it for nobody else', async () => {
    const search = held(discover);
    const registry = open({ discover: search.run });
    const page = new AbortController();
    const left = registry.listEnvironments(page.signal);
    // With the one above, 64 callers now wait, which is the limit. The next one is refused at
    // once.
    const stayed = Array.from({ length: 63 }, () => list(registry));
    await expect(list(registry)).rejects.toThrow('LOCAL_AGENT_LIMIT_EXCEEDED');
    page.abort(new Error('gone'));
    search.release();
    await expect(left).rejects.toThrow('gone');
    const [one, other] = await Promise.all(stayed);
    expect(one).toEqual(other);
    // Callers share the search but not the result object, so one that alters its list can't affect
    // another.
    expect(one).not.toBe(other);
    expect(search.run).toHaveBeenCalledTimes(1);
    expect(write).toHaveBeenCalledTimes(1);
  });

  test('one that nobody waits for is given up, and writes nothing', async () => {
    const search = held(discover);
    const registry = open({ discover: search.run });
    const page = new AbortController();
    const listing = registry.listEnvironments(page.signal);
    // The search must have begun, or there would be no signal to look at below.
    await search.begun;
    page.abort(new Error('gone'));
    await expect(listing).rejects.toThrow('gone');
    expect(search.run.mock.calls[0]?.[0]).toMatchObject({ aborted: true });
    // `shutdown` waits for the work to end, so it would hang if this came after it. Once it
    // resolves, a late write would already have shown.
    search.release();
    await registry.shutdown();
    expect(write).not.toHaveBeenCalled();
  });

  test('one that hangs fails at its limit, and the next begins only when it has ended', async () => {
    const search = held(async () => []);
    const registry = open({ discover: search.run, timeoutMs: 50 });
    // Both attempts fail while the first search still hangs, and the count below shows that the
    // second attempt didn't start another beside it.
    for (let attempt = 0; attempt < 2; attempt += 1)
      await expect(list(registry)).rejects.toThrow('LOCAL_AGENT_TIMED_OUT');
    expect(search.run).toHaveBeenCalledTimes(1);
    search.release();
    // Lets the released search settle, so that the next listing doesn't meet the one that has
    // timed out.
    await new Promise(setImmediate);
    expect((await list(registry)).environments).toEqual([]);
    expect(search.run).toHaveBeenCalledTimes(2);
  });

  test('an end of the program waits for the work, and lets nothing new begin', async () => {
    const search = held(discover);
    const probe = vi.fn(nativeSupport);
    // Found through another registry on the same store, so that the one under test knows the
    // reference without a search.
    const { ref } = await findOne(open());
    const registry = open({ discover: search.run, nativeSupport: probe });
    const listing = list(registry);
    await search.begun;
    // Asks for something else than the listing does, so it waits behind it and must be refused
    // while still in the queue.
    const waiting = registry.refreshEnvironment(ref, caller);
    const order: string[] = [];
    const closed = registry.shutdown().then(() => order.push('closed'));
    for (const request of [listing, waiting, list(registry)])
      await expect(request).rejects.toEqual(fails('LOCAL_AGENT_CALLER_INVALID'));
    expect(() => registry.getEnvironment(ref, caller)).toThrow('LOCAL_AGENT_CALLER_INVALID');
    // Noted before the release. Had `shutdown` resolved without waiting for the work, `closed`
    // would come first.
    order.push('released');
    search.release();
    await closed;
    expect(order).toEqual(['released', 'closed']);
    // The held search did return its result in the end, but nothing was tried after the shutdown.
    expect(probe).not.toHaveBeenCalled();
  });
});

describe('one environment', () => {
  // Fails any test in which a request for one environment looks at the whole machine.
  const noSearch = () => Promise.reject(new Error('a search of everything'));

  test('is tried alone, and is ready only as long as its file is the same', async () => {
    const { ref } = await findOne(open());
    const probe = vi.fn(nativeSupport);
    const registry = open({ discover: noSearch, nativeSupport: probe });
    // A stored record isn't enough to run anything: this registry hasn't tried the environment
    // yet.
    expect(() => registry.assertNativeExecutionIdentity(ref, caller)).toThrow('CAPABILITY_UNAVAILABLE');
    write.mockClear();
    const environment = await registry.refreshEnvironment(ref, caller);
    expect(environment).toMatchObject({ ref, availability: 'ready', capabilities: CAPABILITIES });
    const identity = { executable: join(folder, 'bin/sh'), shellFamily: 'sh', distribution: null };
    expect(registry.assertNativeExecutionIdentity(ref, caller)).toEqual(identity);
    expect(await registry.revalidateEnvironment(ref, caller)).toEqual(environment);

    put('sh', 'changed');
    expect(() => registry.assertNativeExecutionIdentity(ref, caller)).toThrow('ENVIRONMENT_CHANGED');
    await expect(registry.revalidateEnvironment(ref, caller)).rejects.toThrow('ENVIRONMENT_CHANGED');
    // A failed check leaves the last trial's result in place, while a failed refresh withdraws it,
    // as the next lines show.
    expect(registry.getEnvironment(ref, caller).availability).toBe('ready');
    await expect(registry.refreshEnvironment(ref, caller)).rejects.toThrow('ENVIRONMENT_CHANGED');
    expect(registry.getEnvironment(ref, caller).availability).toBe('unavailable');
    // One call for the refresh and one for the first check. After the file had changed, neither
    // request got as far as the probe.
    expect(probe).toHaveBeenCalledTimes(2);
    expect(write).not.toHaveBeenCalled();
  });

  // The last case has as many entries as were prepared, so comparing the number alone wouldn't
  // find the difference.
  test.each<[string, AgentCapability[] | null]>([
    ['nothing', null],
    ['less', ['command.exec']],
    ['something else', ['resource.context', 'file.list']],
  ])('that can do %s by now is not what was prepared', async (_, now) => {
    const probe = vi.fn(nativeSupport);
    const registry = open({ nativeSupport: probe });
    const { ref } = await findOne(registry);
    probe.mockResolvedValueOnce(now);
    await expect(registry.revalidateEnvironment(ref, caller)).rejects.toThrow('CAPABILITY_UNAVAILABLE');
    // The refusal didn't withdraw the environment, so the same reference passes once the full set
    // is back.
    await registry.revalidateEnvironment(ref, caller);
  });

  test('is not made ready by a trial during which it was replaced, or the permission taken back', async () => {
    const { ref } = await findOne(open());
    const probe = vi.fn(nativeSupport);
    const registry = open({ discover: noSearch, nativeSupport: probe });
    for (const change of [() => put('sh', 'changed'), () => registry.advanceAuthorizationEpoch(caller)]) {
      // The change happens inside the probe, after the trial has begun and before its answer
      // counts.
      probe.mockImplementationOnce(async () => {
        change();
        return CAPABILITIES;
      });
      await expect(registry.refreshEnvironment(ref, caller)).rejects.toThrow('ENVIRONMENT_CHANGED');
      expect(registry.getEnvironment(ref, caller).availability).toBe('unavailable');
      // Brings the stored record in line with the changed file, so that the next round fails for
      // its own reason.
      await findOne(open());
    }
    expect((await registry.refreshEnvironment(ref, caller)).availability).toBe('ready');
  });

  test('stays ready when a new trial is called off, which ends with its work', async () => {
    const probe = vi.fn(nativeSupport);
    const registry = open({ nativeSupport: probe });
    const { ref } = await findOne(registry);
    const trial = held(nativeSupport);
    probe.mockImplementationOnce(trial.run);
    const request = new AbortController();
    const order: string[] = [];
    // Someone who asks for one environment is answered only when its work has ended, even after
    // calling it off. `order` records that.
    const trying = registry.refreshEnvironment(ref, request.signal).finally(() => order.push('answered'));
    await trial.begun;
    request.abort(new Error('called off'));
    // Later callers wait until the first look has ended, and aren't called off with it.
    const next = [registry.refreshEnvironment(ref, caller), list(registry)];
    // Gives a premature answer the time to show up before `released` is noted.
    await new Promise(setImmediate);
    order.push('released');
    // Throws if the trial that was called off had already taken away the earlier readiness.
    registry.assertNativeExecutionIdentity(ref, caller);
    trial.release();
    await expect(trying).rejects.toThrow('called off');
    expect(order).toEqual(['released', 'answered']);
    await Promise.all(next);
    // The first listing, the trial that was called off, the new refresh and the last listing make
    // four.
    expect(probe).toHaveBeenCalledTimes(4);
  });
});

describe('a distribution', () => {
  const launcher = 'C:\\Windows\\System32\\wsl.exe';
  const hash = (digit: string) => digit.repeat(64);
  const ubuntu: LocalAgentEnvironmentObservation = {
    ...{ environmentKind: 'wsl', distribution: 'Ubuntu', shellFamily: 'sh', shellLabel: 'sh (WSL)' },
    ...{ executable: launcher, identity: hash('1'), fingerprint: hash('2') },
  };
  /** A file of the test's stands in for the launcher. */
  const fileSystem = {
    ...systemFiles,
    // The launcher's path leads to the test's `sh`, so writing to that file changes the launcher's
    // fingerprint.
    realpathNow: () => join(folder, 'bin/sh'),
  };
  // Read at each call by both mocks below, so setting it plays a restart of the distribution.
  let guestIdentity = hash('3');
  const wslSupport = vi.fn(async (): Promise<WslProof | null> => {
    const launcherFingerprint = launcherFingerprintOf(launcher, { fileSystem }) ?? '';
    return {
      fingerprint: ubuntu.fingerprint,
      guestIdentity,
      launcherFingerprint,
      capabilities: CAPABILITIES,
    };
  });
  const wslVerify = vi.fn(async (_: unknown, expected: string) => {
    if (expected !== guestIdentity) throw new LocalAgentEnvironmentError('LOCAL_AGENT_ENVIRONMENT_CHANGED');
  });
  const openWindows = (changes: Partial<EnvironmentRegistryDependencies> = {}) =>
    open({
      ...{ platform: 'win32', discover: async () => [ubuntu], fileSystem, wslSupport, wslVerify },
      // Confirms the registration unless a test replaces it.
      verifyWslRegistration: async () => undefined,
      ...changes,
    });
  beforeEach(() => {
    guestIdentity = hash('3');
    // Forgets the calls but keeps the implementations.
    vi.clearAllMocks();
  });

  test('is ready once it was looked into, and only with the same launcher and guest', async () => {
    const registry = openWindows();
    const { ref } = await findOne(registry);
    const identity = { executable: launcher, shellFamily: 'sh', distribution: 'Ubuntu', guestIdentity };
    expect(registry.assertWslExecutionIdentity(ref, caller)).toEqual(identity);
    expect(registry.getExecutionIdentity(ref, caller)).toEqual(identity);
    expect(() => registry.assertNativeExecutionIdentity(ref, caller)).toThrow('CAPABILITY_UNAVAILABLE');
    await registry.verifyWslExecutionIdentity(ref, guestIdentity, caller);
    // The hash of the guest that is asked for must match the running one, which is still `3`.
    await expect(registry.verifyWslExecutionIdentity(ref, hash('4'), caller)).rejects.toThrow('CHANGED');

    // The distribution was restarted, which the next search takes for a change.
    guestIdentity = hash('4');
    await expect(registry.verifyWslExecutionIdentity(ref, hash('3'), caller)).rejects.toThrow('CHANGED');
    // The fingerprint is the same as before, so revision 2 comes from the new guest alone.
    expect(await findOne(registry)).toMatchObject({ ref, revision: 2, availability: 'ready' });
    await registry.verifyWslExecutionIdentity(ref, guestIdentity, caller);
    put('sh', 'changed');
    expect(() => registry.assertWslExecutionIdentity(ref, caller)).toThrow('LOCAL_AGENT_ENVIRONMENT_CHANGED');
  });

  test('that was stopped must come back with the same guest', async () => {
    const registry = openWindows();
    const { ref } = await findOne(registry);
    // No proof for one search makes the distribution unavailable, but it isn't a change, so the
    // revision stays at 1.
    wslSupport.mockResolvedValueOnce(null);
    expect(await findOne(registry)).toMatchObject({ availability: 'unavailable', revision: 1 });
    guestIdentity = hash('4');
    wslSupport.mockClear();
    await expect(registry.refreshEnvironment(ref, caller)).rejects.toThrow('LOCAL_AGENT_ENVIRONMENT_CHANGED');
    // The other guest is noticed before any capability is looked into.
    expect(wslSupport).not.toHaveBeenCalled();
    guestIdentity = hash('3');
    expect(await registry.refreshEnvironment(ref, caller)).toMatchObject({ availability: 'ready' });
    expect(await registry.revalidateEnvironment(ref, caller)).toMatchObject({ availability: 'ready' });
  });

  test('is not looked into after a restart of the program until Windows has confirmed it', async () => {
    const { ref } = await findOne(openWindows());
    // Finding the distribution has already called this mock, which would spoil the check below.
    wslSupport.mockClear();
    const changed = async () => {
      throw new LocalAgentEnvironmentError('LOCAL_AGENT_ENVIRONMENT_CHANGED');
    };
    // This registry has the stored record but has seen no guest yet, so the registration is what
    // it has to go by.
    const registry = openWindows({ verifyWslRegistration: changed });
    await expect(registry.refreshEnvironment(ref, caller)).rejects.toThrow('LOCAL_AGENT_ENVIRONMENT_CHANGED');
    expect(wslSupport).not.toHaveBeenCalled();
    expect(await openWindows().refreshEnvironment(ref, caller)).toMatchObject({ availability: 'ready' });
  });

  test('about which a foreign proof is given fails the search', async () => {
    // A valid proof to begin with, so that each round spoils a single field.
    const proof = await wslSupport();
    if (!proof) throw new Error('no proof');
    // A fingerprint other than the one that was found, a guest that is no hash, no capabilities at
    // all, and one that isn't accepted for a distribution. Each fails the whole listing instead of
    // just leaving the distribution unavailable.
    for (const foreign of [
      { fingerprint: hash('9') },
      { guestIdentity: 'guest' },
      { capabilities: [] },
      { capabilities: ['terminal.exec' as AgentCapability] },
    ]) {
      wslSupport.mockResolvedValueOnce({ ...proof, ...foreign });
      await expect(list(openWindows())).rejects.toThrow('LOCAL_AGENT_INTERNAL_ERROR');
    }
  });
});
