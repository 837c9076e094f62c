import { LocalAgentContextError } from '../../policy/local_errors';

/** How many programs of one kind the agent runs at once, whatever run asks for them. */
export class ProcessPlaces {
  private readonly taken = new Set<symbol>();

  constructor(private readonly most: number) {}

  /** Gives the way to free the place again. */
  claim(): () => void {
    if (this.taken.size >= this.most) throw new LocalAgentContextError('LOCAL_AGENT_LIMIT_EXCEEDED');
    const place = Symbol('place');
    this.taken.add(place);
    return () => void this.taken.delete(place);
  }
}
