/*
 * Checks which adapter the router picks for an operation, and that a refused operation reaches
 * none. The adapters are fakes around two shared mocks, `list` and `assertCurrent`, so a test sees
 * from their calls how far an operation got. `bound` builds the snapshot of a resource and `scope`
 * the call that holds it, and each case changes only what it is about. As the mocks are shared, a
 * test that expects no call clears them first.
 */
import { expect, test, vi } from 'vitest';
import type { AgentCapability } from '../../../rules/agent_capabilities';
import type { BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import type { ResourceScope } from './operations';
import { AgentExecutionRouter, type OperationTarget, type RoutedAdapter } from './router';

const host = { kind: 'terminal', connectionId: 'host-1' } as const;
const here = {
  kind: 'local',
  deviceId: '3f2b8c1e-5d4a-4b6f-8e7d-1a2b3c4d5e6f',
  environmentId: '0a1b2c3d-4e5f-4a6b-9c8d-7e6f5a4b3c2d',
} as const;

const list = vi.fn(async () => [] as unknown[]);
const assertCurrent = vi.fn();
/**
 * The fakes take local resources too, so a refusal of this machine can't come from an adapter that
 * doesn't support the kind.
 */
const adapter = (id: string, operations: RoutedAdapter['operations']): RoutedAdapter => ({
  ...{ id, resourceKinds: ['terminal', 'local'], capabilities: ['file.read'], operations, assertCurrent },
});
const context = async () => ({});
/**
 * `other` is registered first and can list as well, but the snapshots don't name it. Its answer
 * would show that the router follows the order of registration instead of the resource's own.
 */
const router = new AgentExecutionRouter([
  adapter('other', { list: async () => ['other'], context }),
  adapter('context-only', { context }),
  adapter('list-only', { list }),
  { ...adapter('ftp-only', { list }), resourceKinds: ['ftp'] },
]);

/**
 * The changes are spread last and so replace the defaults. `context-only` comes first by default,
 * so a list has to pass over it to reach `list-only`.
 */
const bound = (changes: Partial<BoundAgentResourceSnapshot> = {}): BoundAgentResourceSnapshot => ({
  ...{ ref: host, capabilities: ['file.read'], providerId: 'remote-linux-terminal' },
  executorIds: ['context-only', 'list-only'],
  ...changes,
});
const local = bound({
  ...{ ref: here, providerId: 'local-environment', availability: 'ready', unavailableCode: null },
});
/**
 * The call declares `file.write` although the resource lacks it. So the case for a missing
 * capability gets past the check of the declared ones.
 */
const scope = (resource: BoundAgentResourceSnapshot): ResourceScope => ({
  boundResources: [resource],
  requiredCapabilities: ['file.read', 'file.write'],
  signal: new AbortController().signal,
});

test('an operation goes to the first way of the resource that can carry it out', async () => {
  // The answer holds for one call only; afterwards `list` gives an empty array again.
  list.mockResolvedValueOnce(['found']);
  expect(await router.list(scope(bound()), host, 'file.read', '/var/log')).toEqual(['found']);
  expect(list).toHaveBeenCalledWith(expect.objectContaining({ connectionId: 'host-1' }), '/var/log');
  expect(assertCurrent).toHaveBeenCalledWith('host-1');
});

test('one call can do one thing as root and the next one not', async () => {
  // Both operations share one signal, by which the router keeps logins. They must still get
  // different ones.
  const call = scope(bound());
  const isRoot = [];
  for (const asRoot of [true, false]) {
    await router.list({ ...call, asRoot }, host, 'file.read', '/');
    const [{ logins }] = list.mock.lastCall as unknown as [OperationTarget];
    isRoot.push(logins.asRoot);
  }
  expect(isRoot).toEqual([true, false]);
});

// Each message is a part of the expected error. The cases with `missing` and `ftp-only` also name
// `list-only` after them, which could do the work: an unknown or unfit adapter ends the search and
// isn't skipped.
test.each<[string, BoundAgentResourceSnapshot, AgentCapability?]>([
  ['undeclared capability: file.chmod', bound(), 'file.chmod'],
  ['is not bound: ["terminal","host-1"]', bound({ ref: { ...host, connectionId: 'host-2' } })],
  ['lacks capability file.write: ["terminal","host-1"]', bound(), 'file.write'],
  ['is not registered: missing', bound({ executorIds: ['missing', 'list-only'] })],
  ['ftp-only does not support terminal', bound({ executorIds: ['ftp-only', 'list-only'] })],
  [
    'No Agent execution adapter can perform list for capability file.read',
    bound({ executorIds: ['context-only'] }),
  ],
  // An earlier version had folders of this machine as hosts, which are known by these marks.
  ['LOCAL_AGENT_CAPABILITY_UNAVAILABLE', bound({ providerId: 'local-workspace' })],
  ['LOCAL_AGENT_CAPABILITY_UNAVAILABLE', bound({ executorIds: ['list-only', 'local-workspace-read'] })],
  [
    'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
    bound({
      executionProfile: {
        ...{
          location: 'local',
          transport: 'local_process',
          platform: 'linux',
          shell: 'posix',
          pathStyle: 'posix',
        },
      },
    }),
  ],
])('nothing is done where it ends with "%s"', async (message, resource, capability = 'file.read') => {
  // Clearing forgets the earlier calls but keeps the implementation.
  list.mockClear();
  await expect(router.list(scope(resource), host, capability, '/')).rejects.toThrow(message);
  expect(list).not.toHaveBeenCalled();
});

test('this machine and its former folders are never reached', async () => {
  list.mockClear();
  assertCurrent.mockClear();
  // Apart from its ref this resource is like any bound host, so the id alone has to give it away.
  const old = { ...host, connectionId: 'local:old' };
  for (const [ref, resource] of [
    [here, local],
    [old, bound({ ref: old })],
  ] as const)
    await expect(router.list(scope(resource), ref, 'file.read', '/')).rejects.toThrow(
      'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
    );
  // Local snapshots have a check of their own here, which fails with another code than an
  // operation does.
  expect(() => router.assertCurrentResources([local, { ...local, providerId: 'local-workspace' }])).toThrow(
    'LOCAL_AGENT_CONTEXT_MISMATCH',
  );
  expect(list).not.toHaveBeenCalled();
  // The connection isn't even asked about, since the refusal comes before the adapters' own check.
  expect(assertCurrent).not.toHaveBeenCalled();
});

test('two ways of one name are a mistake', () => {
  // Adapters without operations are enough, as the constructor fails while it registers the second
  // one.
  const twice = [adapter('same', {}), adapter('same', {})];
  expect(() => new AgentExecutionRouter(twice)).toThrow('already registered or has no id: same');
});
