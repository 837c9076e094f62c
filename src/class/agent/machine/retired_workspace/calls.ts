/** What every call in the authorised folder has in common. */
import { LocalAgentError } from './errors';

export interface LocalAgentCall {
  runId: string;
  toolCallId: string;
}

export function requireCall({ runId, toolCallId }: LocalAgentCall): void {
  if (!runId || !toolCallId) throw new LocalAgentError('LOCAL_REQUEST_INVALID');
}

/**
 * Limits how many calls run at once. A call that finds no place, or another call at work on the same thing,
 * is refused at once.
 */
export class CallPlaces {
  private readonly taken = new Set<unknown>();

  constructor(private readonly most: number) {}

  async hold<T>(work: () => Promise<T>, thing: unknown = Symbol('no other')): Promise<T> {
    if (this.taken.has(thing)) throw new LocalAgentError('LOCAL_REQUEST_CONFLICT');
    if (this.taken.size >= this.most) throw new LocalAgentError('LOCAL_RESOURCE_LIMIT');
    this.taken.add(thing);
    try {
      return await work();
    } finally {
      this.taken.delete(thing);
    }
  }
}
