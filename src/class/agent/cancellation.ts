import { Refusal } from '../../common/errors';
import { say } from '../../common/say';

/** Work that has ended because the person stopped it. Whoever stops a request or a command names it so, too. */
export class AgentCancelled extends Refusal {
  override readonly name = 'AbortError';
}

/** Cut off by the end of the program, or of the page that it belongs to. It can go on. */
export class AgentInterrupted extends AgentCancelled {}

export const isCancellation = (error: unknown): boolean =>
  error instanceof Error && error.name === 'AbortError';

/** In words for the person, of a run whose signal was aborted. */
export const stopReasonOf = ({ reason }: AbortSignal): string =>
  reason instanceof AgentCancelled ? reason.message : say('AGENT_STOPPED');
