/*
 * Checks the table of state transitions through `assertAgentTransition`, its only way in. Whole
 * paths must pass step by step, while shortcuts and moves out of ended or unknown states must
 * throw.
 */
import { expect, test } from 'vitest';
import { AGENT_STATES, type AgentRunState } from '../../../rules/agent_run_states';
import { assertAgentTransition } from './state_machine';

/**
 * Also checks the message of each refusal, so that an unrelated error can't pass for a forbidden
 * transition.
 */
function isAllowed(from: string, to: AgentRunState): boolean {
  try {
    assertAgentTransition(from, to);
    return true;
  } catch (error) {
    expect(error).toHaveProperty('message', `非法的 Agent 状态转换：${from} -> ${to}`);
    return false;
  }
}

test('a run takes the ways that runs take, and no short cut', () => {
  const ways: AgentRunState[][] = [
    ['created', 'preparing', 'planning', 'model_call', 'tool_validating', 'tool_running', 'observing'],
    ['observing', 'tool_validating', 'waiting_approval', 'observing', 'model_call', 'reviewing', 'completed'],
    ['interrupted', 'preparing', 'model_call', 'completed'],
  ];
  for (const way of ways)
    way.slice(1).forEach((to, at) => {
      // `slice(1)` shifts the positions by one, so `way[at]` is the state just before `to`.
      expect(isAllowed(way[at] ?? '', to)).toBe(true);
    });
  expect(isAllowed('created', 'model_call')).toBe(false);
  expect(isAllowed('interrupted', 'model_call')).toBe(false);
  expect(isAllowed('observing', 'completed')).toBe(false);
});

test('a run that has ended stays so, and one in no known state goes nowhere', () => {
  // Plain objects inherit "constructor", so a lookup that didn't ask for own keys would find
  // something there.
  for (const from of ['completed', 'failed', 'cancelled', 'constructor'])
    expect(AGENT_STATES.filter((to) => isAllowed(from, to))).toEqual([]);
});
