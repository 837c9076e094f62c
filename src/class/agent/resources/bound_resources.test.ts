import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { accessTo } from '../../../../test/peers/sshd';
import { accessToFtp } from '../../../../test/peers/vsftpd';
import { common } from '../../../common/common';
import { Terminal } from '../../../entity/terminal';
import { AGENT_CAPABILITIES } from '../../../rules/agent_capabilities';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type { LocalAgentEnvironment } from '../../../types/local_agent_environment';
import { addFtpConnection } from '../../ftp/connections';
import { addHost } from '../../hosts/hosts';
import {
  listAvailableAgentResources,
  normalizeBoundAgentResourceSnapshots,
  resolveBoundAgentResourceSnapshots,
} from './bound_resources';

const server = { host: 'server', port: 22, user: 'me', password: 'secret' };
const host = { kind: 'terminal', connectionId: 'linux' } as const;
const site = { kind: 'ftp', connectionId: 'site' } as const;
const here = {
  kind: 'local',
  deviceId: '3f2b8c1e-5d4a-4b6f-8e7d-1a2b3c4d5e6f',
  environmentId: '0a1b2c3d-4e5f-4a6b-9c8d-7e6f5a4b3c2d',
} as const;

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
  const save = (id: string, name: string, osType: number) =>
    addHost({ ...accessTo(server), name, osType }, id, true);
  save('linux', 'Web', 0);
  save('windows', 'Desk', 1);
  // An earlier version saved folders of this machine as hosts with such an id.
  save('local:old', 'Folder', 0);
  addFtpConnection({ ...accessToFtp({ port: 21 }), name: 'Site' }, 'site');
});
afterEach(() => handles.close());

const environment = (changes: Partial<LocalAgentEnvironment> = {}): LocalAgentEnvironment => ({
  ref: here,
  label: 'bash',
  environmentKind: 'native',
  hostPlatform: 'linux',
  platform: 'linux',
  pathStyle: 'posix',
  distribution: null,
  shellFamily: 'bash',
  availability: 'ready',
  unavailableCode: null,
  capabilities: ['command.exec'],
  ...changes,
});
const wsl = {
  environmentKind: 'wsl',
  hostPlatform: 'windows',
  shellFamily: 'sh',
  distribution: 'Ubuntu',
} as const;
const absent: Partial<LocalAgentEnvironment> = {
  availability: 'unavailable',
  unavailableCode: 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
  capabilities: [],
};

const catalogueOf = (found: LocalAgentEnvironment) => async () => ({
  deviceId: here.deviceId,
  defaultEnvironmentId: null,
  environments: [found],
});

test('saved Linux hosts and FTP connections are offered with what they can do, and fixed for a run', async () => {
  const offered = await listAvailableAgentResources();
  expect(offered.map(({ label }) => label)).toEqual(['Web', 'Site']);
  const executionProfile = {
    ...{ location: 'remote', transport: 'ssh', platform: 'linux', shell: 'posix', pathStyle: 'posix' },
  };
  expect(offered[0]).toEqual({ ...host, label: 'Web', capabilities: AGENT_CAPABILITIES, executionProfile });
  expect(offered[1]).toMatchObject({ ...site, capabilities: expect.arrayContaining(['file.read']) });

  const snapshots = await resolveBoundAgentResourceSnapshots([site, host]);
  expect(snapshots).toMatchObject([
    { ref: site, providerId: 'ftp', executorIds: ['ftp'] },
    { ref: host, executorIds: ['remote-linux-ssh', 'remote-linux-sftp'], executionProfile },
  ]);
  const stored = JSON.parse(JSON.stringify(snapshots));
  expect(normalizeBoundAgentResourceSnapshots(stored, [site, host])).toEqual(snapshots);

  common.dataSource?.delete(Terminal).where(eq(Terminal.id, 'linux')).run();
  const gone: AgentResourceRef[] = [
    host,
    { ...host, connectionId: 'windows' },
    { ...host, connectionId: 'local:old' },
  ];
  for (const ref of gone)
    await expect(resolveBoundAgentResourceSnapshots([ref])).rejects.toThrow('cannot be resolved');
});

describe('environments of this machine', () => {
  test.each<[string, Partial<LocalAgentEnvironment>, string[]]>([
    ['a shell', {}, ['local-native']],
    ['a WSL distribution', wsl, ['local-wsl']],
    ['one that is not ready', absent, []],
  ])('%s is offered as it is', async (_, changes, executorIds) => {
    const found = environment(changes);
    const [, , offered] = await listAvailableAgentResources(catalogueOf(found));
    const { ref, label, capabilities, availability, unavailableCode } = found;
    expect(offered).toEqual({ ...ref, label, capabilities, availability, unavailableCode });
    const fixed = resolveBoundAgentResourceSnapshots([here], catalogueOf(found));
    if (availability === 'ready') expect(await fixed).toMatchObject([{ ref, executorIds }]);
    else await expect(fixed).rejects.toThrow('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  });

  test.each<[string, Partial<LocalAgentEnvironment>]>([
    ['more than its kind can', { capabilities: ['service.systemd.action'] }],
    ['something although it is not ready', { ...absent, capabilities: ['command.exec'] }],
    ['nothing although it is ready', { capabilities: [] }],
    ['WSL without Windows', { ...wsl, hostPlatform: 'linux' }],
    ['WSL without a distribution', { ...wsl, distribution: ' ' }],
  ])('one that claims %s takes the whole list along', async (_, changes) => {
    await expect(listAvailableAgentResources(catalogueOf(environment(changes)))).rejects.toThrow(
      'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
    );
  });

  test('a machine that cannot be looked at costs no server; any other failure is told as it is', async () => {
    const failing = (error: unknown) => () => Promise.reject(error);
    const absence = Object.assign(new Error('x'), { code: 'LOCAL_AGENT_TIMED_OUT' });
    expect(await listAvailableAgentResources(failing(absence))).toHaveLength(2);
    expect(await resolveBoundAgentResourceSnapshots([host], failing(absence))).toHaveLength(1);
    await expect(resolveBoundAgentResourceSnapshots([here], failing(absence))).rejects.toBe(absence);
    const others = [
      Object.assign(new Error('x'), { code: 'LOCAL_CALLER_FORBIDDEN' }),
      new Error('x'),
      { ...absence },
    ];
    for (const other of others) await expect(listAvailableAgentResources(failing(other))).rejects.toBe(other);
  });
});

describe('what a checkpoint holds', () => {
  const stored = { ref: host, capabilities: ['file.read'], providerId: 'a', executorIds: ['b'] };
  const local = {
    ...{
      ref: here,
      capabilities: ['file.read'],
      providerId: 'local-environment',
      executorIds: ['local-native'],
    },
    ...{ availability: 'ready', unavailableCode: null },
  };
  const profile = {
    location: 'remote',
    transport: 'ssh',
    platform: 'macos',
    shell: 'posix',
    pathStyle: 'posix',
  };

  test('nothing is guessed of it', () => {
    expect(normalizeBoundAgentResourceSnapshots(undefined, [])).toEqual([]);
    expect(normalizeBoundAgentResourceSnapshots([stored, local], [host, here])).toEqual([stored, local]);
    expect(() => normalizeBoundAgentResourceSnapshots(undefined, [host])).toThrow('is missing');
    expect(() => normalizeBoundAgentResourceSnapshots([], [host])).toThrow('does not match boundTargets');
  });

  test.each<[string, object | null, AgentResourceRef]>([
    ['invalid bound resource snapshot', null, host],
    ['reference does not match boundTargets', stored, site],
    ['invalid capabilities', { ...stored, capabilities: ['file.eat'] }, host],
    ['duplicate capabilities', { ...stored, capabilities: ['file.read', 'file.read'] }, host],
    ['invalid provider metadata', { ...stored, providerId: '' }, host],
    ['invalid provider metadata', { ...stored, executorIds: [''] }, host],
    ['invalid execution profile', { ...stored, executionProfile: profile }, host],
    ['LOCAL_AGENT_CONTEXT_MISMATCH', { ...local, providerId: 'local-workspace' }, here],
    ['LOCAL_AGENT_CONTEXT_MISMATCH', { ...local, availability: 'unavailable' }, here],
    ['LOCAL_AGENT_CONTEXT_MISMATCH', { ...local, unavailableCode: undefined }, here],
    ['LOCAL_AGENT_CONTEXT_MISMATCH', { ...local, executionProfile: null }, here],
  ])('%s', (message, snapshot, ref) => {
    expect(() => normalizeBoundAgentResourceSnapshots([snapshot], [ref])).toThrow(message);
  });
});
