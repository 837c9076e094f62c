/*
 * Runs small plans through the coordinator with one fake worker and compares both the outcomes and
 * a shared log of events and work. The log shows what the outcomes can't: which step began before
 * which, and that a refused plan started nothing.
 */
import { expect, test } from 'vitest';
import type { AgentPlanStep } from '../../../types/agent_plan';
import { AgentTeamCoordinator, AgentWorkerRegistry } from './team_coordinator';

const step = (id: string, dependsOn: string[] = [], agent = 'operator'): AgentPlanStep => ({
  id,
  title: id,
  description: id,
  dependsOn,
  agent,
});
const context = { parentRunId: 'run', depth: 0, signal: new AbortController().signal };

/** The worker fails at steps whose name says so; `log` has what it and the coordinator did. */
function team(maxDepth?: number) {
  const log: string[] = [];
  const workers = new AgentWorkerRegistry().register({
    role: 'operator',
    async execute({ id }, { depth }) {
      log.push(`work ${id} at ${depth}`);
      // Gives way once, so that steps of the same wave really overlap instead of ending one by
      // one.
      await new Promise(setImmediate);
      if (id.startsWith('bad')) throw new Error(`no ${id}`);
      return { content: `did ${id}` };
    },
  });
  const coordinator = new AgentTeamCoordinator(workers, 2, maxDepth, ({ type, stepId }) => {
    log.push(`${type} ${stepId}`);
  });
  return { coordinator, workers, log };
}

test('what depends on nothing is done together, the rest after what it needs', async () => {
  const { coordinator, log } = team();
  // "last" stands first in the list on purpose: outcomes follow the list, while the work follows
  // the dependencies.
  const outcomes = await coordinator.execute([step('last', ['a', 'b']), step('a'), step('b')], context);
  expect(outcomes.map(({ stepId, status, content }) => [stepId, status, content])).toEqual([
    ['last', 'completed', 'did last'],
    ['a', 'completed', 'did a'],
    ['b', 'completed', 'did b'],
  ]);
  // The depth is 1 because the context starts at 0 and each handover adds one.
  expect(log.filter((entry) => entry.startsWith('work'))).toEqual([
    'work a at 1',
    'work b at 1',
    'work last at 1',
  ]);
  expect(log.indexOf('delegate_completed b')).toBeLessThan(log.indexOf('delegate_started last'));
});

test('a failed step blocks all that needs it, directly or not, and nothing else', async () => {
  const { coordinator, log } = team();
  const steps = [step('c', ['b']), step('bad'), step('b', ['bad']), step('other')];
  const outcomes = await coordinator.execute(steps, context);
  expect(outcomes.map(({ status }) => status)).toEqual(['blocked', 'failed', 'blocked', 'completed']);
  expect(outcomes[1]?.content).toBe('no bad');
  // "b" is blocked in one round and "c" only in the next, once "b" counts as lost. So the events
  // come in the order of the dependencies, though "c" is listed first.
  expect(log.slice(-2)).toEqual(['delegate_blocked b', 'delegate_blocked c']);
});

// The first four plans fail the check up front. The cycle passes it, since both ids are known, and
// is found when no step is ready in the first round.
test.each([
  [[], 'Agent 委派步骤数必须为 1 到 32'],
  [[step('a'), step('a')], 'Agent 委派步骤 ID 为空或重复：a'],
  [[step('a', [], 'reviewer')], 'Agent 角色未注册：reviewer'],
  [[step('a', ['a'])], 'Agent 委派步骤 a 包含未知或自身依赖'],
  [[step('a', ['b']), step('b', ['a'])], 'Agent 委派计划存在循环依赖'],
])('a plan that cannot be carried out is refused before anything begins: %#', async (steps, message) => {
  const { coordinator, log } = team();
  await expect(coordinator.execute(steps, context)).rejects.toThrow(message);
  expect(log).toEqual([]);
});

test('delegation has an end, and so has a stopped one', async () => {
  const { coordinator, workers } = team();
  // `team()` leaves the depth limit at its default of 2, so depth 1 may still delegate and depth 2
  // may not.
  await coordinator.execute([step('a')], { ...context, depth: 1 });
  await expect(coordinator.execute([step('a')], { ...context, depth: 2 })).rejects.toThrow(
    'Agent 委派深度已达到限制 2',
  );
  // The plan itself is valid here; the stopped signal is noticed before the first wave.
  await expect(
    coordinator.execute([step('a')], { ...context, signal: AbortSignal.abort() }),
  ).rejects.toMatchObject({
    name: 'AbortError',
    message: 'Agent 委派已取消',
  });
  expect(() => new AgentTeamCoordinator(workers, 3, 9)).toThrow('0 到 8');
  expect(() => workers.register({ role: 'operator', execute: async () => ({ content: '' }) })).toThrow(
    '重复：operator',
  );
});
