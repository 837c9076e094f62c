import { NO_ANSWER, type ServiceFailure, type ServiceResult } from '../../../types/service_result';
import { codeText, findCodeText } from '../../locales/code_text';
import type { AgentState } from './state';

/** What can be on its way only once at a time, each for the run, conversation or approval with that id. */
type Mark =
  | 'stoppingRunId'
  | 'decidingApprovalId'
  | 'restoringConversationId'
  | 'archivingConversationId'
  | 'deletingConversationId';

class CallFailure extends Error {
  constructor(readonly answer: ServiceFailure) {
    super(answer.error);
  }
}

/** Fails with what the service said. */
export function dataOf<T>(answer: ServiceResult<T>): T {
  if (answer.ok) return answer.data;
  throw new CallFailure(answer);
}

/** Fails like a call whose answer has that code. */
export function refuse(code: string): never {
  throw new CallFailure({ ok: false, error: '', code });
}

/** For what only reads: while the connection is broken it is asked again, until there is an answer. */
export async function read<T>(ask: () => Promise<ServiceResult<T>>): Promise<ServiceResult<T>> {
  let answer = await ask();
  while (isLost(answer)) answer = await ask();
  return answer;
}

/** Nobody knows whether it was carried out. */
export const isLost = (answer: ServiceResult<unknown>) => !answer.ok && answer.code === NO_ANSWER;

interface Attempt {
  /** It acts on this machine. */
  isLocal?: boolean;
  /** Aborted when nobody wants to know any more how it goes. */
  signal?: AbortSignal;
}

/** Calls of the agent, whose failures are shown in one place. */
export function useAgentCalls(
  state: AgentState,
  /** A change may have been made or not. */ onLost: () => void,
) {
  /** Of work on this machine only what its code means is shown: never a path, a command or a text. */
  function showFailure(answer: ServiceFailure, isLocal = false): void {
    const { error, code } = answer;
    state.error = {
      message: localText(code, isLocal) ?? error,
      ...(code !== undefined && { code: `${code}` }),
    };
    if (isLost(answer)) onLost();
  }

  /** Undefined after a failure. */
  async function attempt<T>(
    work: () => Promise<T>,
    { isLocal, signal }: Attempt = {},
  ): Promise<T | undefined> {
    try {
      return await work();
    } catch (failure) {
      if (signal?.aborted) return undefined;
      if (!(failure instanceof CallFailure)) throw failure;
      showFailure(failure.answer, isLocal);
      return undefined;
    }
  }

  /** Undefined as well while another one of its kind is on its way. */
  async function attemptOnce<T>(
    mark: Mark,
    id: string,
    work: () => Promise<T>,
    options?: Attempt,
  ): Promise<T | undefined> {
    if (state[mark]) return undefined;
    state[mark] = id;
    state.error = undefined;
    try {
      return await attempt(work, options);
    } finally {
      state[mark] = '';
    }
  }

  return { showFailure, attempt, attemptOnce };
}
export type AgentCalls = ReturnType<typeof useAgentCalls>;

function localText(code: string | number | undefined, isLocal: boolean): string | undefined {
  const name = String(code);
  // The agent's own refusals are fixed sentences.
  if (name.startsWith('AGENT_') && name !== 'AGENT_INTERNAL_ERROR') return undefined;
  const isLocalCode = name.startsWith('LOCAL_AGENT_') || name === 'LOCAL_CALLER_FORBIDDEN';
  if (!isLocal && !isLocalCode) return undefined;
  return findCodeText('aiAgentPanel.errors', name) ?? codeText('aiAgentPanel.localPermission.errors', name);
}
