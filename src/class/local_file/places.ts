import type { LocalIpcContext } from '../../types/local_ipc_context';
import { LocalFileError } from '../local/path';

/** What may be in use at once, in all and by one page document. A place is taken until it is given back. */
export class Places {
  readonly #taken = new Map<string, number>();
  #total = 0;

  constructor(
    private readonly total: number,
    private readonly each = total,
  ) {}

  take({ rendererGenerationId: owner }: LocalIpcContext): Disposable {
    const own = this.#taken.get(owner) ?? 0;
    if (this.#total >= this.total || own >= this.each) throw new LocalFileError('LOCAL_RESOURCE_LIMIT');
    this.#count(owner, 1);
    return { [Symbol.dispose]: () => this.#count(owner, -1) };
  }

  #count(owner: string, change: 1 | -1): void {
    const own = (this.#taken.get(owner) ?? 0) + change;
    if (own > 0) this.#taken.set(owner, own);
    else this.#taken.delete(owner);
    this.#total += change;
  }
}
