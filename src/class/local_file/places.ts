import { LocalError } from '../../local/local_error';
import { volumeOf } from '../../local/mount_points';
import type { LocalIpcContext } from '../../types/local_ipc_context';

/**
 * Limits how many things may be in use at once, in all, and for each page document on one disk. A network
 * share that hangs may keep its places for ever. A place is taken until it is given back.
 */
export class Places {
  readonly #taken = new Map<string, number>();
  #total = 0;

  constructor(
    private readonly total: number,
    private readonly each: number,
  ) {}

  take({ rendererGenerationId }: LocalIpcContext, path: string): Disposable {
    const user = `${rendererGenerationId}:${volumeOf(path)}`;
    const own = this.#taken.get(user) ?? 0;
    if (this.#total >= this.total || own >= this.each) throw new LocalError('LOCAL_RESOURCE_LIMIT');
    this.#count(user, 1);
    return { [Symbol.dispose]: () => this.#count(user, -1) };
  }

  #count(user: string, change: 1 | -1): void {
    const own = (this.#taken.get(user) ?? 0) + change;
    if (own > 0) this.#taken.set(user, own);
    else this.#taken.delete(user);
    this.#total += change;
  }
}
