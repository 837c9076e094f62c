import { agentApiError } from '../class/agent/contract/api_error';
import { stopRun } from '../class/agent/runs/stop';
import { assertLocalIpcContext } from '../class/local/caller';
import type { LocalIpcContext } from '../types/local_ipc_context';
import type { ServiceResult } from '../types/service_result';
import { ServiceBase } from './base';

/** The agent: its runs and all that it keeps of them. What happens in a run arrives on `agent_callbacks`. */
export class Agent extends ServiceBase {
  static override readonly requiresIpcContext = true;

  /** Answers ahead of the run's end, which is told as an event. */
  static stop(context: LocalIpcContext, runId: string) {
    return run(context, () => stopRun(runId));
  }
}

type Data<T> = T extends void ? null : T;

/** Does nothing for a document that has gone, and tells it nothing. Work that waits looks again before it changes anything. */
async function run<T>(context: LocalIpcContext, work: () => T | Promise<T>): Promise<ServiceResult<Data<T>>> {
  try {
    assertLocalIpcContext(context);
    const data = ((await work()) ?? null) as Data<T>;
    assertLocalIpcContext(context);
    return { ok: true, data };
  } catch (error) {
    const { message, code } = agentApiError(error);
    return Agent.err(message, code);
  }
}
