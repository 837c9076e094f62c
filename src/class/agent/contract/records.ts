/** What the page is told of the agent's rows. */
import { AGENT_CONTRACT_VERSION, type AgentEventDTO } from '../../../types/agent_contract';
import { parseJson } from '../../parse_json';
import type { AgentRunEventRow } from '../records/event_log';

/**
 * The payload is stored as JSON text and parsed here. If parsing yields null or undefined, the
 * page gets null, so the field is never undefined.
 */
export function toAgentEventDTO(event: AgentRunEventRow): AgentEventDTO {
  const { id, runId, sequence, type, state, payload, createdTime } = event;
  return {
    contractVersion: AGENT_CONTRACT_VERSION,
    id,
    runId,
    sequence,
    type,
    state,
    payload: parseJson(payload) ?? null,
    createdAt: createdTime,
  };
}
