import { isDeepStrictEqual } from 'node:util';
import { Refusal } from '../../../common/errors';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { unfinishedCommands } from '../machine/commands/lasting_command';
import { prepareLocalNativeCall } from '../machine/local_call';
import { localAgentOwner } from '../machine/sessions/owner';
import { nativeCallContext } from '../machine/this_machine';
import { LocalAgentContextError, localAgentContextErrorCode } from '../policy/local_errors';
import { AgentFileChangeStore } from '../records/file_changes';
import type { AgentLocalExecutionPort } from '../tools/local_execution';
import { machineOfRuns } from './targets';

/** The way of one run to this machine, as long as the document is there that has started it. */
export function localExecutionPort(context: LocalIpcContext, runId: string): AgentLocalExecutionPort {
  const machine = machineOfRuns();
  const { contexts } = machine;
  const owner = localAgentOwner(context);
  const assertOwn = (id: string) => {
    if (id !== runId) throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
  };
  return {
    assertCurrent(id, snapshots) {
      assertOwn(id);
      contexts.assertCanResume(owner, runId);
      if (!isDeepStrictEqual(contexts.sessions(owner, runId), snapshots))
        throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
    },

    async prepareCall(request) {
      try {
        assertOwn(request.runId);
        const { callId: operationId, target, signal } = request;
        const call = nativeCallContext(machine, owner, { runId, operationId, target, signal });
        const prepared = await prepareLocalNativeCall(call, request, new AgentFileChangeStore());
        return { ...prepared, signal: contexts.assertSession(owner, runId, target).signal };
      } catch (error) {
        // A refusal tells the model what it got wrong, without a word of what stands in a file.
        if (error instanceof Refusal) throw error;
        const code = localAgentContextErrorCode(error);
        if (code === 'LOCAL_AGENT_INTERNAL_ERROR') console.error('Agent 本机调用准备失败。', error);
        // Only the code is passed on. The words of the error could name a path or a command, and would be
        // stored with the run.
        throw new LocalAgentContextError(code);
      }
    },

    registerOperation({ runId: id, target, ...operation }) {
      assertOwn(id);
      const { snapshot } = contexts.assertSession(owner, runId, target);
      contexts.registerOperation(owner, runId, snapshot.sessionId, operation);
    },

    unfinishedCommands: () => unfinishedCommands(runId),
  };
}
