/*
 * Checks how references to machines are read, compared, bound and described to the model.
 * Untrusted values go through the strict parsers first, then through the stored forms, which fall
 * back on an old host id. After that come binding against a list of available resources and the
 * texts built from bound targets. The tests share three constant references, one per kind, and
 * none changes them, so they can run in any order.
 */
import { expect, test } from 'vitest';
import type { AvailableAgentResource } from '../../../types/agent_resource';
import { serverPlace } from '../../place';
import {
  agentResourceRefKey,
  bindRequestedAgentResources,
  compatibleTerminalId,
  formatAgentBoundTargetContext,
  parseAgentResourceRef,
  parseAgentResourceRefs,
  parseOptionalStoredAgentResourceRef,
  parseStoredAgentResourceRefs,
} from './resource_refs';

const DEVICE = '3f2b8c1e-5d4a-4b6f-8e7d-1a2b3c4d5e6f';
const ENVIRONMENT = '0a1b2c3d-4e5f-4a6b-9c8d-7e6f5a4b3c2d';
const local = { kind: 'local', deviceId: DEVICE, environmentId: ENVIRONMENT } as const;
const host = { kind: 'terminal', connectionId: 'host-1' } as const;
const ftp = { kind: 'ftp', connectionId: 'ftp-1' } as const;

test('a reference has one form, whatever spelling it came in', () => {
  // Compared as JSON text because `toEqual` ignores the order of members, which is part of the one
  // form.
  expect(JSON.stringify(parseAgentResourceRef({ connectionId: ' host-1 ', kind: ' terminal ' }))).toBe(
    JSON.stringify(host),
  );
  expect(
    JSON.stringify(
      parseAgentResourceRef({ environmentId: ENVIRONMENT, deviceId: DEVICE.toUpperCase(), kind: 'local' }),
    ),
  ).toBe(JSON.stringify(local));
  // 128 characters is the longest id that passes; the table below refuses 129.
  expect(parseAgentResourceRef({ kind: 'ftp', connectionId: 'a'.repeat(128) })).toBeTruthy();
});

// Rows follow the order of the checks: shape, unknown fields, kind, id. With blanks around it, `'
// local '` is first held to the members of a remote reference, and only after trimming is it
// refused for its lacking ids.
test.each([
  [null, '资源引用格式无效'],
  [[host], '资源引用格式无效'],
  [{ ...host, host: 'a', b: 1 }, '资源引用包含未知字段：host, b'],
  [{ kind: 'sftp', connectionId: 'a' }, '资源引用类型无效：sftp'],
  [{ connectionId: 'a' }, '资源引用类型无效：空'],
  [{ kind: 'ftp', connectionId: ' ' }, '资源引用缺少 connectionId'],
  [{ kind: 'ftp', connectionId: 'a'.repeat(129) }, '资源引用的 connectionId 过长'],
  [{ ...local, connectionId: 'a' }, '资源引用包含未知字段：connectionId'],
  [{ ...local, deviceId: 'a' }, 'LOCAL_AGENT_INVALID_INPUT'],
  [{ kind: 'local' }, 'LOCAL_AGENT_INVALID_INPUT'],
  [{ kind: ' local ' }, 'LOCAL_AGENT_INVALID_INPUT'],
])('%j is refused: %s', (value, message) => {
  expect(() => parseAgentResourceRef(value)).toThrow(message);
});

test('a list names what is wrong with it, and where', () => {
  expect(parseAgentResourceRefs([])).toEqual([]);
  expect(() => parseAgentResourceRefs({})).toThrow('requestedRefs必须是数组');
  // The length is checked before any item, or the first null would be reported instead.
  expect(() => parseAgentResourceRefs(Array(33).fill(null))).toThrow('requestedRefs数量不能超过 32');
  // Items are all parsed before duplicates are sought, so the null at 2 is named and not the
  // repeated host.
  expect(() => parseAgentResourceRefs([host, host, null])).toThrow('requestedRefs[2]格式无效');
  expect(() => parseAgentResourceRefs([host, ftp, { ...host }])).toThrow(
    'requestedRefs包含重复资源：["terminal","host-1"]',
  );
});

test('no host has the key of an environment of this machine', () => {
  expect(agentResourceRefKey(local)).toBe(JSON.stringify(['local', DEVICE, ENVIRONMENT]));
  expect(agentResourceRefKey({ kind: 'terminal', connectionId: `${DEVICE}:${ENVIRONMENT}` })).not.toBe(
    agentResourceRefKey(local),
  );
});

test('a stored list wins over the id that earlier versions kept, and a damaged one is never passed over', () => {
  const legacy = [{ kind: 'terminal', connectionId: 'old' }];
  expect(parseStoredAgentResourceRefs('', 'old')).toEqual(legacy);
  expect(parseStoredAgentResourceRefs('[]', 'old')).toEqual(legacy);
  expect(parseStoredAgentResourceRefs('[]')).toEqual([]);
  expect(parseStoredAgentResourceRefs(JSON.stringify([local]), 'old')).toEqual([local]);
  // The old id stands in only for an empty list, never for one that fails to parse.
  expect(() => parseStoredAgentResourceRefs('[{}]', 'old')).toThrow(
    'Agent 资源引用损坏：持久化资源引用[0]类型无效：空',
  );
  expect(parseOptionalStoredAgentResourceRef('', 'old')).toEqual(legacy[0]);
  expect(parseOptionalStoredAgentResourceRef('')).toBeUndefined();
  // The text `null` isn't empty, so it is parsed and refused rather than taken as no target.
  expect(() => parseOptionalStoredAgentResourceRef('null', 'old')).toThrow(
    'Agent 目标资源引用损坏：持久化目标资源引用格式无效',
  );
});

test('only what can be acted on now is bound', () => {
  const database = { kind: 'database', connectionId: 'db' } as const;
  // The database has a capability, so its kind alone gets it refused. Host and ftp state no
  // availability, yet bind: only a local resource must be `ready` and have capabilities.
  const available: AvailableAgentResource[] = [
    { ...host, label: 'host', capabilities: ['command.exec'] },
    { ...ftp, label: 'ftp', capabilities: ['file.read'] },
    { ...database, label: 'db', capabilities: ['file.read'] },
    { ...local, label: 'bash', capabilities: [], availability: 'unavailable', unavailableCode: 'A' },
  ];
  // The result keeps the order of the request, not that of the available list.
  expect(bindRequestedAgentResources([ftp, host], available)).toEqual([ftp, host]);
  expect(() => bindRequestedAgentResources([database], available)).toThrow(
    'database Agent resources are reserved and unavailable',
  );
  expect(() => bindRequestedAgentResources([local], available)).toThrow('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  expect(() => bindRequestedAgentResources([local], [])).toThrow('此资源已无法使用：["local",');
});

test('earlier versions find a single host, and the model all targets', () => {
  expect([[host], [host, ftp], [ftp], [local], []].map(compatibleTerminalId)).toEqual([
    'host-1',
    '',
    '',
    '',
    '',
  ]);
  expect(formatAgentBoundTargetContext([])).toContain('没有选择任何机器');
  const web = { ref: host, label: 'web-01', machine: serverPlace('ssh', '', '10.0.0.5', 22, 'deploy') };
  expect(formatAgentBoundTargetContext([web])).toContain('web-01（deploy@10.0.0.5:22）');
  // Drops the introduction, which leaves one line per target in the order given.
  const [, ...lines] = formatAgentBoundTargetContext([web, { ref: ftp }]).split('\n');
  expect(lines[0]).toContain('web-01（deploy@10.0.0.5:22）: {"kind":"terminal","connectionId":"host-1"}');
  expect(lines[1]).toContain(JSON.stringify(ftp));
});
