import { newId } from '../../../../common/common';
import type { AgentModelResponse } from '../../../../types/agent_model';
import { renameCalls } from '../../../ai/protocols/rename_calls';
import type { ActiveRun } from '../active_run';

/**
 * Records and answers belong to a call by its id, but some services leave ids out, and some count from the start again
 * in each answer. Such a call gets a new one.
 */
export function withOwnCallIds(run: ActiveRun, answer: AgentModelResponse): AgentModelResponse {
  const used = new Set(
    run.checkpoint.messages.flatMap(({ toolCalls = [] }) => toolCalls.map(({ id }) => id)),
  );
  const isFree = (id: string) =>
    id !== '' && !used.has(id) && !run.dependencies.store.getToolCall(run.id, id);
  const ids = answer.toolCalls.map(({ id }) => {
    const own = isFree(id) ? id : `call_${newId()}`;
    used.add(own);
    return own;
  });
  if (answer.toolCalls.every(({ id }, at) => id === ids[at])) return answer;
  return {
    ...answer,
    toolCalls: answer.toolCalls.map((call, at) => ({ ...call, id: ids[at] ?? call.id })),
    providerState: renameCalls(
      answer.providerState,
      answer.toolCalls.map(({ id }) => id),
      ids,
    ),
  };
}
