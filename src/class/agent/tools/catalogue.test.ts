/*
 * Checks the whole catalogue instead of single tools, so a new tool is covered as soon as it is
 * listed. The tests go through the descriptions that the registry gives: first the rules on risk,
 * approval and schema, then which tools a target and a mode lead to, and last whether the page has
 * words for what it shows.
 */
import { expect, test } from 'vitest';
import { snapshotOf } from '../../../../test/peers/agent_runs';
import { PARAMETER_NAMES, SAME_ON_SERVERS } from '../../../web/agent/messages/shared_names';
import agentParameters from '../../../web/locales/zh-CN/agentParameters';
import agentTools from '../../../web/locales/zh-CN/agentTools';
import { LOCAL_NATIVE_ADAPTER } from '../resources/adapters';
import { createBuiltinAgentTools } from './catalogue';

test('every tool keeps the rules on which the run relies', () => {
  // Each expectation carries the tool's name on both sides, so that a failure tells which tool
  // broke the rule.
  for (const tool of createBuiltinAgentTools().descriptions()) {
    // Tools that run beside others only read.
    if (tool.parallelSafe) expect([tool.name, tool.risk]).toEqual([tool.name, 'read']);
    // Without a required capability, a tool would be offered for every resource of its kind.
    if (tool.targetKinds) expect([tool.name, tool.requiredCapabilities]).not.toEqual([tool.name, []]);
    // A destructive call may only ever be approved once.
    if (tool.risk === 'destructive')
      expect([tool.name, tool.allowedGrantScopes]).toEqual([tool.name, ['once']]);
    // The schema has to be closed, so that it doesn't admit parameters that the tool doesn't
    // declare.
    expect(tool.parameters).toMatchObject({ type: 'object', additionalProperties: false });
  }
});

test('of the tools that act on a resource, a task on this machine has those for it, and no other task has them', () => {
  const id = '0000000a-0000-4000-8000-000000000001';
  const here = { kind: 'local', deviceId: id, environmentId: id } as const;
  // The resource gets every capability of the local adapter. A tool missing from the offer is then
  // missing because of the mode or its target, not for lack of a capability.
  const bound = { ...snapshotOf(here), capabilities: [...LOCAL_NATIVE_ADAPTER.capabilities] };
  const tools = createBuiltinAgentTools();
  // Tools without target kinds, such as those for artifacts and the web, are left out, as they
  // don't depend on a resource.
  const offered = (mode: string) =>
    tools.descriptions([here], [bound], [], mode).filter(({ targetKinds }) => targetKinds);
  const all = tools.descriptions().filter(({ localExecutionClass }) => localExecutionClass);
  // A local tool that is added or removed has to change this number, and the 10 below if it is
  // offered in read-only mode.
  expect(all).toHaveLength(15);
  // Compares the order of the names too, not just which there are.
  expect(offered('confirm').map(({ name }) => name)).toEqual(all.map(({ name }) => name));
  const changing = offered('read_only').filter(({ risk }) => risk !== 'read');
  // In read-only mode 10 of the 15 are left, and each of them has the risk 'read'.
  expect([offered('read_only').length, changing]).toEqual([10, []]);
  const there = { kind: 'terminal', connectionId: 'web' } as const;
  expect(tools.descriptions([there], [snapshotOf(there)]).some((tool) => tool.localExecutionClass)).toBe(
    false,
  );
});

test('the tools of the agent, and what they ask with, have names that people know', () => {
  /** The card shows the values of these parameters without a name. */
  const shown = ['targetRef', 'path', 'destinationPath', 'cwd', 'command', 'content', 'operations'];
  // Other parameters need an entry in the locale or among the shared names, or the card would show
  // a raw name.
  const known = [...shown, 'missingCapability', ...Object.keys({ ...agentParameters, ...PARAMETER_NAMES })];
  const tools = createBuiltinAgentTools().descriptions();
  // Tools that only read are left out here, so their parameters need no entry. The names of the
  // tools themselves are checked for all.
  const asked = tools.filter(({ risk }) => risk !== 'read').map(({ parameters }) => parameters.properties);
  const names = new Set(asked.flatMap((properties) => Object.keys(properties ?? {})));
  // A tool listed in SAME_ON_SERVERS is looked up under the name it maps to, and needs no text of
  // its own.
  expect(
    tools.map(({ name }) => name).filter((name) => !((SAME_ON_SERVERS[name] ?? name) in agentTools)),
  ).toEqual([]);
  expect([...names].filter((name) => !known.includes(name))).toEqual([]);
});
