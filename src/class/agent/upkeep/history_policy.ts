/*
 * Checks a history policy field by field against the setting rules, whether it was stored or
 * handed in.
 */
import { common } from '../../../common/common';
import {
  AGENT_HISTORY_SETTING,
  type AgentHistoryPolicy,
  DEFAULT_AGENT_HISTORY,
} from '../../../rules/agent_history';
import { isPlainRecord } from '../../../rules/records';
import { SETTING_RULES } from '../../../rules/settings';

/** Null for a policy that is incomplete or out of bounds: nobody may guess before deleting. */
export function parseAgentHistoryPolicy(value: unknown): AgentHistoryPolicy | null {
  if (!isPlainRecord(value)) return null;
  // Unknown fields are dropped here, and a missing one is tested as undefined.
  const fields = Object.keys(DEFAULT_AGENT_HISTORY).map((name) => [name, value[name]] as const);
  // A field that has no rule fails as well.
  const isComplete = fields.every(([name, field]) =>
    SETTING_RULES.get(`${AGENT_HISTORY_SETTING}.${name}`)?.accepts(field),
  );
  return isComplete ? (Object.fromEntries(fields) as unknown as AgentHistoryPolicy) : null;
}

/**
 * Without a store, this is null too.
 */
export const readAgentHistoryPolicy = (): AgentHistoryPolicy | null =>
  parseAgentHistoryPolicy(common.store?.get(AGENT_HISTORY_SETTING));
