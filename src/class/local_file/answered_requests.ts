import { LocalError } from '../../local/local_error';
import type { LocalErrorCode } from '../../types/local_error_code';

/** Remembers the outcome of each request, so that a request that is sent twice is carried out once. */
export class AnsweredRequests {
  /** The answers by request id, the oldest first. */
  readonly #answers = new Map<string, { signature: string; answer: Promise<unknown> }>();

  constructor(
    private readonly limit: number,
    /** The error code for an id that comes again with another request. */
    private readonly misused: LocalErrorCode,
  ) {}

  /** If `run` throws at once, the request isn't remembered. */
  once<T>(id: string, signature: string, run: () => Promise<T>): Promise<T> {
    const present = this.#answers.get(id);
    if (present && present.signature !== signature) throw new LocalError(this.misused);
    if (present) return present.answer as Promise<T>;
    const answer = run();
    const [oldest] = this.#answers.keys();
    if (this.#answers.size >= this.limit && oldest !== undefined) this.#answers.delete(oldest);
    this.#answers.set(id, { signature, answer });
    return answer;
  }

  /** Forgets the answers of all ids that begin with this text. */
  forget(start: string): void {
    for (const id of this.#answers.keys()) if (id.startsWith(start)) this.#answers.delete(id);
  }
}
