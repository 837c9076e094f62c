import { LocalAgentContextError } from '../../policy/local_errors';

/** Limits how many programs of one kind the agent runs at once, in all of its tasks together. */
export class ProcessPlaces {
  private readonly taken = new Set<symbol>();

  constructor(private readonly most: number) {}

  /** Takes a place, and gives the function that frees it again. */
  claim(): () => void {
    if (this.taken.size >= this.most) throw new LocalAgentContextError('LOCAL_AGENT_LIMIT_EXCEEDED');
    const place = Symbol('place');
    this.taken.add(place);
    return () => void this.taken.delete(place);
  }
}
