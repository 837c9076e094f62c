import { LocalError } from '../../local/local_error';
import type { LocalErrorCode } from '../../types/local_error_code';

/** Remembers what came of each request, so that one that comes again is not done again. */
export class AnsweredRequests {
  /** The oldest first. */
  readonly #answers = new Map<string, { signature: string; answer: Promise<unknown> }>();

  constructor(
    private readonly limit: number,
    /** For an id that comes again and asks for something else. */
    private readonly misused: LocalErrorCode,
  ) {}

  /** A request that `run` refuses by throwing at once has not been one. */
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

  /** Of all ids that begin like this. */
  forget(start: string): void {
    for (const id of this.#answers.keys()) if (id.startsWith(start)) this.#answers.delete(id);
  }
}
