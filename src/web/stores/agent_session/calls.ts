import { NO_ANSWER, type ServiceFailure, type ServiceResult } from '../../../types/service_result';
import { codeText, findCodeText } from '../../locales/code_text';
import type { AgentState } from './state';

/**
 * Kinds of calls of which only one can be under way. The state holds the id of its run, conversation or
 * approval.
 */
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

/** The data of an answer. Throws what the service said if the call failed. */
export function dataOf<T>(answer: ServiceResult<T>): T {
  if (answer.ok) return answer.data;
  throw new CallFailure(answer);
}

/** Fails like a call whose answer has this code. */
export function refuse(code: string): never {
  throw new CallFailure({ ok: false, error: '', code });
}

/**
 * Repeats a call while the connection is broken, until there is an answer. Only for calls that change
 * nothing.
 */
export async function read<T>(ask: () => Promise<ServiceResult<T>>): Promise<ServiceResult<T>> {
  let answer = await ask();
  while (isLost(answer)) answer = await ask();
  return answer;
}

/** Whether a call got no answer, so that nobody knows if it was carried out. */
export const isLost = (answer: ServiceResult<unknown>) => !answer.ok && answer.code === NO_ANSWER;

interface Attempt {
  /** Whether the call does something on this machine. */
  isLocal?: boolean;
  /** Aborted when nobody wants to know the outcome any more. */
  signal?: AbortSignal;
}

/** Makes calls to the agent, and shows their failures in one place. */
export function useAgentCalls(
  state: AgentState,
  /** Called after a change without an answer, which may have been made or not. */ onLost: () => void,
) {
  /** After work on this machine, only the meaning of the code is shown: never a path, a command or a text. */
  function showFailure(answer: ServiceFailure, isLocal = false): void {
    const { error, code } = answer;
    state.error = {
      message: localText(code, isLocal) ?? error,
      ...(code !== undefined && { code: `${code}` }),
    };
    if (isLost(answer)) onLost();
  }

  /** Runs `work` and shows its failure. Gives undefined then. */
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

  /** Like `attempt`, but does nothing while a call with the same mark is under way. */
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
  // The agent's own refusals are fixed sentences, which can be shown as they are.
  if (name.startsWith('AGENT_') && name !== 'AGENT_INTERNAL_ERROR') return undefined;
  const isLocalCode = name.startsWith('LOCAL_AGENT_') || name === 'LOCAL_CALLER_FORBIDDEN';
  if (!isLocal && !isLocalCode) return undefined;
  return findCodeText('aiAgentPanel.errors', name) ?? codeText('aiAgentPanel.localPermission.errors', name);
}
