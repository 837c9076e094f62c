import { localAgentEnvironmentErrorCode } from '../class/agent/machine/environments/environment_errors';
import { logLocalAgentEnvironmentError } from '../class/agent/machine/environments/environment_log';
import { localAgentOwner } from '../class/agent/machine/sessions/owner';
import { openThisMachine } from '../class/agent/machine/this_machine';
import { localAgentContextErrorCode } from '../class/agent/policy/local_errors';
import { revokeLocalExecutions } from '../class/agent/runs/revoke';
import type { LocalAgentContextCode } from '../rules/local_agent_codes';
import type { LocalContextRequest } from '../types/local_agent_session';
import type { LocalIpcContext } from '../types/local_ipc_context';
import { answerLocal, type Surplus } from './answer_local';
import { ServiceBase } from './base';

/** Lets the agent work on this machine. */
export class LocalAgent extends ServiceBase {
  static override readonly requiresIpcContext = true;

  /** Finds the shells and distributions in which the agent can work, anew each time. */
  static listEnvironments(context: LocalIpcContext, ...surplus: Surplus) {
    return run(
      context,
      surplus,
      '本机环境检测未完成',
      async (signal) => {
        try {
          const { registry } = await openThisMachine();
          return await registry.listEnvironments(signal);
        } catch (error) {
          logLocalAgentEnvironmentError(error, { stage: 'agent-environment-setup' });
          throw error;
        }
      },
      localAgentEnvironmentErrorCode,
    );
  }

  /** Checks an environment for a task, and keeps it ready for a minute. */
  static prepareContext(context: LocalIpcContext, request: LocalContextRequest, ...surplus: Surplus) {
    return run(context, surplus, '本机执行上下文准备未完成', async () => {
      const { contexts } = await openThisMachine();
      return contexts.prepareContext(localAgentOwner(context), request);
    });
  }

  static cancelPreparation(context: LocalIpcContext, requestId: string, ...surplus: Surplus) {
    return run(context, surplus, '本机准备取消未完成', async () => {
      const { contexts } = await openThisMachine();
      contexts.cancelPreparation(localAgentOwner(context), requestId);
    });
  }

  /**
   * Withdraws what the agent may do on this machine. Commands that its runs have started there are ended at
   * once.
   */
  static revokeExecutions(context: LocalIpcContext, ...surplus: Surplus) {
    return run(context, surplus, '本机执行权限撤销未完成', revokeLocalExecutions);
  }
}

function run<T>(
  context: LocalIpcContext,
  surplus: Surplus,
  failed: string,
  work: (signal: AbortSignal) => T | Promise<T>,
  codeOf: (error: unknown) => LocalAgentContextCode = localAgentContextErrorCode,
) {
  const failures = {
    ...{ failed, gone: failed },
    codeOf: (error: unknown) => (surplus.length > 0 ? 'LOCAL_AGENT_INVALID_INPUT' : codeOf(error)),
  };
  return answerLocal(context, surplus, failures, work);
}
