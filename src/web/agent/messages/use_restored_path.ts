import { computedAsync } from '@vueuse/core';
import type { AgentApprovalDTO } from '../../../types/agent_contract';

/** The service never gives more. */
const LATEST = 200;

/**
 * The file that a rollback on a server would restore, of which the call itself names only the change. Empty until it
 * is known, and undefined for every other call.
 */
export function useRestoredPath(approval: () => AgentApprovalDTO) {
  return computedAsync(
    async () => {
      const { toolName, terminalId, arguments: args } = approval();
      if (toolName !== 'file_rollback') return undefined;
      const answer = await window.agent.fileChanges({ terminalId, limit: LATEST });
      const changes = answer.ok ? answer.data.items : [];
      return changes.find(({ id }) => id === args.changeId)?.path ?? '';
    },
    approval().toolName === 'file_rollback' ? '' : undefined,
  );
}
