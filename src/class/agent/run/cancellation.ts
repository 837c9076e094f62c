import { Refusal } from '../../../common/errors';

/** Work that has ended because the person stopped it. Whoever stops a request or a command names it so, too. */
export class AgentCancelled extends Refusal {
  override readonly name = 'AbortError';
}

export const isCancellation = (error: unknown): boolean =>
  error instanceof Error && error.name === 'AbortError';
