/*
 * Runs the search, the probe and the check of WSL distributions against a test launcher and
 * made-up registrations. The list `installed` feeds both answers that a search compares, while the
 * table given to `launcher.list` tells what is running. Tests change one of the two between calls
 * and look at what the next call makes of it. `launcher.entered` shows whether a refusal came
 * before or after something ran in a guest. All of this state is set up anew before each test.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { canBeGuest, WslLauncher } from '../../../../../test/peers/wsl_launcher';
import type { LocalWslDiscovery } from '../../../../types/local_wsl';
import { LOCAL_WSL_ADAPTER } from '../../resources/adapters';
import { discoverLocalAgentEnvironments } from './discovery';
import type { LocalAgentEnvironmentObservation } from './environment_records';
import type { WslMachine } from './wsl_distributions';
import { probeLocalWslEnvironment, verifyLocalWslEnvironment } from './wsl_environment';

const { signal } = new AbortController();
/**
 * Takes a single digit, so that the result keeps the length of a UUID.
 */
const id = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
/**
 * The first name has a space in it, while two spaces part the columns, so a reader that splits at
 * every space would get the name wrong.
 */
const BOTH = 'NAME  STATE  VERSION\r\nUbuntu Work  Running  2\r\nDebian  Running  2\r\n';

let launcher: WslLauncher;
/**
 * Both answers of `machine` read this when they are called, so a change made here shows in the
 * next search.
 */
let installed: { name: string; registrationId: string; version: 1 | 2 }[];
let machine: WslMachine;
beforeEach(() => {
  launcher = new WslLauncher();
  launcher.list(BOTH);
  installed = [
    { name: 'Ubuntu Work', registrationId: id(1), version: 2 },
    { name: 'Debian', registrationId: id(2), version: 2 },
  ];
  const { executable } = launcher;
  machine = {
    platform: 'win32',
    // Without shells of the machine itself, a search gives distributions alone, and `findUbuntu`
    // can take the first result.
    candidates: () => [],
    discoverWsl: async () => ({
      ...{ status: 'ready', executable, versionInfo: 'available', launchSupported: true },
      distributions: installed.map(({ name, version }) => ({ name, version, isDefault: false })),
    }),
    // The version is left out, as it comes from the launcher's list. The folder holds the
    // registration's id, so a new id changes both parts of the identity.
    readWslRegistrations: async () =>
      installed.map(({ name, registrationId }) => ({
        ...{ registrationId, distribution: name, basePath: `C:\\wsl\\${registrationId}` },
      })),
  };
});
afterEach(() => launcher.remove());

const discover = (changes: Partial<WslMachine> = {}) =>
  discoverLocalAgentEnvironments({ ...machine, ...changes }, signal);

async function findUbuntu(): Promise<LocalAgentEnvironmentObservation> {
  const [ubuntu] = await discover();
  return ubuntu ?? expect.fail('no distribution');
}

test('a distribution is known by what Windows has written down, not by its name', async () => {
  const before = await findUbuntu();
  expect(before).toMatchObject({
    ...{ environmentKind: 'wsl', distribution: 'Ubuntu Work', shellFamily: 'sh', shellLabel: 'sh (WSL)' },
    executable: launcher.executable,
  });
  expect(await findUbuntu()).toEqual(before);
  // The version goes into the fingerprint alone, so moving from 2 to 1 keeps the identity.
  installed = [{ name: 'Ubuntu Work', registrationId: id(1), version: 1 }];
  expect(await findUbuntu()).toMatchObject({ identity: before.identity });
  expect((await findUbuntu()).fingerprint).not.toBe(before.fingerprint);
  // The name is the same as before, but a new id makes it another distribution.
  installed = [{ name: 'Ubuntu Work', registrationId: id(3), version: 2 }];
  expect((await findUbuntu()).identity).not.toBe(before.identity);
});

test('a list that is not whole fails the search; no WSL is no failure', async () => {
  const answer =
    (code: 'LOCAL_WSL_NOT_INSTALLED' | 'LOCAL_WSL_QUERY_FAILED') => async (): Promise<LocalWslDiscovery> => ({
      status: 'unavailable',
      executable: null,
      code,
    });
  expect(await discover({ discoverWsl: answer('LOCAL_WSL_NOT_INSTALLED') })).toEqual([]);
  // The three cases fail at different steps: the launcher's list, the count (two listed, none
  // registered), and the match by name, where the count of two is right.
  for (const changes of [
    { discoverWsl: answer('LOCAL_WSL_QUERY_FAILED') },
    { readWslRegistrations: async () => [] },
    {
      readWslRegistrations: async () =>
        [1, 2].map((digit) => ({
          registrationId: id(digit),
          distribution: `other ${digit}`,
          basePath: 'C:\\',
        })),
    },
  ])
    await expect(discover(changes)).rejects.toThrow('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
});

test('nothing is started in a distribution that does not run under WSL 2', async () => {
  const ubuntu = await findUbuntu();
  // The first table lists nothing as running, and the second has Ubuntu running under version 1.
  // `ubuntu` was found earlier, so only the table can tell the probe.
  for (const table of ['', BOTH.replace('Work  Running  2', 'Work  Running  1')]) {
    launcher.list(table);
    expect(await probeLocalWslEnvironment(ubuntu, signal, machine)).toBeNull();
  }
  launcher.list(BOTH);
  // The table would allow it now, so the platform alone leads to null.
  expect(await probeLocalWslEnvironment(ubuntu, signal, { platform: 'linux' })).toBeNull();
  expect(launcher.entered).toEqual([]);
});

describe.skipIf(!canBeGuest)('a running distribution', () => {
  test('tells what can be done there', async () => {
    const ubuntu = await findUbuntu();
    const proof = await probeLocalWslEnvironment(ubuntu, signal, machine);
    expect(proof).toMatchObject({ fingerprint: ubuntu.fingerprint });
    expect(proof?.capabilities).toEqual(LOCAL_WSL_ADAPTER.capabilities);
    await verifyLocalWslEnvironment(ubuntu, proof?.guestIdentity ?? '', signal, machine);
  });

  // The last value says whether the guest is entered before the refusal. The first three are
  // refused over the registration, and the fourth because its name isn't among the running ones.
  test.each<[string, string, () => void, boolean]>([
    [
      'installed anew',
      'CHANGED',
      () => (installed[0] = { ...must(installed[0]), registrationId: id(3) }),
      false,
    ],
    ['renamed', 'CHANGED', () => (installed[0] = { ...must(installed[0]), name: 'Ubuntu' }), false],
    ['removed', 'CHANGED', () => void installed.shift(), false],
    ['stopped', 'UNAVAILABLE', () => launcher.list(BOTH.replace('Ubuntu Work', 'Ubuntu')), false],
    ['restarted', 'CHANGED', () => undefined, true],
  ])('that was %s is noticed before anything runs in it', async (_, code, change, isEntered) => {
    const ubuntu = await findUbuntu();
    const proof = await probeLocalWslEnvironment(ubuntu, signal, machine);
    // Taken after the probe, which enters the guest itself, so that only the entries of the check
    // are counted.
    const { length } = launcher.entered;
    change();
    // For a restart nothing changes on the machine; instead, the check is told to expect another
    // guest than the one that answers.
    const identity = isEntered ? '0'.repeat(64) : (proof?.guestIdentity ?? '');
    const verified = verifyLocalWslEnvironment(ubuntu, identity, signal, machine);
    await expect(verified).rejects.toThrow(`LOCAL_AGENT_ENVIRONMENT_${code}`);
    // Only a look at the guest itself tells that it has restarted.
    expect(launcher.entered).toHaveLength(length + (isEntered ? 1 : 0));
  });
});

const must = <T>(value: T | undefined): T => value ?? expect.fail('nothing is installed');
