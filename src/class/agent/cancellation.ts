import { Refusal } from '../../common/errors';
import { say } from '../../common/say';

/**
 * Work has ended because the person stopped it. Requests and commands that are stopped fail with an error of
 * the same name.
 */
export class AgentCancelled extends Refusal {
  override readonly name = 'AbortError';
}

/** Work was cut off by the end of the program, or of the page that it belongs to. It can go on. */
export class AgentInterrupted extends AgentCancelled {}

export const isCancellation = (error: unknown): boolean =>
  error instanceof Error && error.name === 'AbortError';

/** The reason why a run was stopped, in words for the person. */
export const stopReasonOf = ({ reason }: AbortSignal): string =>
  reason instanceof AgentCancelled ? reason.message : say('AGENT_STOPPED');
