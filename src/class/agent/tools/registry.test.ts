/*
 * Fills a registry with five small tools and checks which of them a run is offered, depending on
 * its resources, platform capabilities and permission mode, and how a tool's parameters change
 * with the number of possible targets. The helpers supply defaults that fit together, so a test
 * names just the fields that matter to it. All tests share the one registry; the last one tries to
 * add to it, but both attempts must throw and leave it as it was.
 */
import { expect, test } from 'vitest';
import type { AgentPlatformCapability } from '../../../rules/agent_capabilities';
import type { BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import { AgentToolRegistry } from './registry';
import type { AgentTool } from './tool';

/**
 * Takes a single digit; a longer number would make the last group of the UUID too long.
 */
const id = (digit: number) => `0000000a-0000-4000-8000-00000000000${digit}`;
const server = (connectionId: string, fields: Partial<BoundAgentResourceSnapshot> = {}) => ({
  ref: { kind: 'terminal', connectionId } as const,
  capabilities: ['file.read' as const],
  providerId: 'ssh-terminal',
  executorIds: ['remote-linux-ssh'],
  ...fields,
});
/**
 * These defaults meet what the registry asks of this machine: the provider `local-environment`,
 * the state `ready` and no code for being unavailable.
 */
const machine = (fields: Partial<BoundAgentResourceSnapshot> = {}): BoundAgentResourceSnapshot => ({
  ref: { kind: 'local', deviceId: id(1), environmentId: id(2) },
  capabilities: ['file.write.atomic'],
  providerId: 'local-environment',
  executorIds: ['local-native'],
  availability: 'ready',
  unavailableCode: null,
  ...fields,
});

/**
 * `path` is required but not declared as a property. Registering would refuse a declared name
 * ending in "path" that is missing from `paths`.
 */
const tool = (name: string, fields: Partial<AgentTool> = {}): AgentTool => ({
  definition: { name, description: '', parameters: { type: 'object', properties: {}, required: ['path'] } },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  timeoutMs: 1000,
  execute: async () => ({ ok: true, data: name }),
  ...fields,
});
/**
 * The tools differ in what they need: nothing, a platform capability, one server, several
 * resources together, or this machine. The order here is the order in which they are listed.
 */
const registry = new AgentToolRegistry()
  .register(tool('artifact'))
  .register(tool('web', { risk: 'controlled', requiredPlatformCapabilities: ['knowledge.web.search'] }))
  .register(
    tool('read', {
      targetKinds: ['terminal'],
      requiredCapabilities: ['file.read'],
      executionAdapterIds: ['remote-linux-ssh', 'remote-linux-sftp'],
    }),
  )
  .register(
    tool('copy', {
      definition: {
        ...{ name: 'copy', description: '' },
        parameters: { type: 'object', properties: { from: {}, to: {} }, required: ['path', 'from', 'to'] },
      },
      refs: ['from', 'to'],
      risk: 'write',
      targetKinds: ['terminal', 'ftp'],
      requiredCapabilities: ['file.read', 'file.write'],
      capabilityMatch: 'across_bound_resources',
    }),
  )
  .register(
    tool('save', {
      risk: 'write',
      localExecutionClass: 'bounded_mutation',
      approvalScopes: ['once', 'tool_run'],
      targetKinds: ['local'],
      requiredCapabilities: ['file.write.atomic'],
    }),
  );

/**
 * The targets are taken from the resources, so the two lists agree. An empty list still counts as
 * given, and leaves out the tools that need a target.
 */
function usable(
  resources: BoundAgentResourceSnapshot[],
  mode?: string,
  platformCapabilities?: AgentPlatformCapability[],
): string {
  const refs = resources.map(({ ref }) => ref);
  return registry
    .definitions(refs, resources, platformCapabilities, mode)
    .map(({ name }) => name)
    .join(' ');
}

test('a run is offered what it can use, and nothing else', () => {
  // Without targets the registry checks permissions alone, so tools that need a resource are
  // listed too.
  const all = registry.descriptions().map(({ name }) => name);
  expect(all.join(' ')).toBe('artifact web read copy save');
  expect(usable([])).toBe('artifact');
  expect(usable([], 'auto', ['knowledge.web.search'])).toBe('artifact web');
  // In this mode a tool without a local class must have the risk `read`, and `web` is
  // `controlled`.
  expect(usable([], 'read_only', ['knowledge.web.search'])).toBe('artifact');

  expect(usable([server('a')])).toBe('artifact read');
  expect(usable([server('a', { capabilities: [] })])).toBe('artifact');
  expect(usable([server('a', { executorIds: ['ftp'] })])).toBe('artifact');
  // Neither server can both read and write. `copy` is matched across resources, so the two
  // together are enough, whereas `read` must find all it needs on one. An unknown mode isn't taken
  // for `read_only`.
  const target = server('b', { capabilities: ['file.write'] });
  expect(usable([server('a'), target], 'no mode')).toBe('artifact read copy');
  expect(usable([server('a'), target], 'read_only')).toBe('artifact read');

  expect(usable([machine()])).toBe('artifact save');
  expect(usable([machine()], 'read_only')).toBe('artifact');
  expect(usable([machine({ availability: 'unavailable' })])).toBe('artifact');
  expect(usable([machine({ capabilities: [] })])).toBe('artifact');
});

test('folders of this machine that an earlier version kept as servers are reached by no tool', () => {
  // An id starting with `local:`, the provider `local-workspace` and a local execution profile are
  // each enough to rule a resource out, even though its kind is `terminal`.
  expect(usable([server('local:1')])).toBe('artifact');
  expect(usable([server('a', { providerId: 'local-workspace' })])).toBe('artifact');
  const executionProfile = { location: 'local', transport: 'local_process', platform: 'linux' } as const;
  const profile = { ...executionProfile, shell: 'posix', pathStyle: 'posix' } as const;
  expect(usable([server('a', { executionProfile: profile })])).toBe('artifact');
});

test('the model must name the target of a call among several, and is told of none where there is one', () => {
  const parametersOf = (name: string, resources: BoundAgentResourceSnapshot[]) => {
    const refs = resources.map(({ ref }) => ref);
    return registry.definitions(refs, resources).find((one) => one.name === name)?.parameters;
  };
  // `toBe` asks for the same object: where nothing has to be added, the definition is passed on
  // uncopied.
  expect(parametersOf('artifact', [machine()])).toBe(registry.get('artifact')?.definition.parameters);
  expect(parametersOf('read', [server('a')])).toBe(registry.get('read')?.definition.parameters);
  // The only server needn't be named: the tool can't act on this machine.
  expect(parametersOf('read', [server('a'), machine()])).toBe(registry.get('read')?.definition.parameters);
  // With two possible targets, `targetRef` joins the required names behind `path`. The tool has
  // remote kinds only, so there is a single schema and no `oneOf`.
  expect(parametersOf('read', [server('a'), server('b')])).toMatchObject({
    required: ['path', 'targetRef'],
    properties: { targetRef: { properties: { kind: { enum: ['terminal'] } } } },
  });
  // With a second resource, both sides of a copy must be named: the model could mean this machine, which the
  // tool can't reach.
  const full = server('a', { capabilities: ['file.read', 'file.write'] });
  // What counts for a tool with `refs` is the number of all bound targets, not of those it can
  // reach. One target removes `from` and `to`; this machine as a second brings them back.
  expect(parametersOf('copy', [full])).toMatchObject({ required: ['path'] });
  expect(parametersOf('copy', [full, machine()])).toMatchObject({ required: ['path', 'from', 'to'] });
  // The registered definition is unchanged by the calls above, so one run's targets don't show up
  // in another's.
  expect(registry.get('read')?.definition.parameters).toEqual({
    type: 'object',
    properties: {},
    required: ['path'],
  });
});

test('what is told of a tool', () => {
  const [artifact, , , , save] = registry.descriptions();
  expect(artifact).toMatchObject({
    parallelSafe: false,
    requiredCapabilities: [],
    capabilityMatch: 'target',
  });
  // The field is left out altogether, not set to undefined. `save` was registered with two scopes,
  // but the rules for its local class leave it `once`.
  expect(artifact).not.toHaveProperty('allowedGrantScopes');
  expect(save).toMatchObject({ allowedGrantScopes: ['once'], localExecutionClass: 'bounded_mutation' });
});

test('a name is given once', () => {
  // The message ends with the name, so nothing follows the colon when the name is empty.
  expect(() => registry.register(tool('read'))).toThrow('Agent 工具重复或名称为空：read');
  expect(() => registry.register(tool(''))).toThrow('Agent 工具重复或名称为空：');
});
