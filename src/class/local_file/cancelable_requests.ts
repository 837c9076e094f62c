import { anySignal } from '../../common/any_signal';
import { LocalError } from '../../local/local_error';
import type { LocalErrorCode } from '../../types/local_error_code';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import { callerSignal } from '../page_document/caller';

/** Requests that a page can cancel by the id that it gave them. */
export class CancelableRequests {
  readonly #open = new Map<string, AbortController>();

  /** `repeated` is the error code for an id that is already in use. */
  constructor(private readonly repeated: LocalErrorCode) {}

  /** The signal fires when the request is canceled, or its page document has gone. */
  open(owner: LocalIpcContext, id: string): { readonly signal: AbortSignal } & Disposable {
    const caller = callerSignal(owner);
    const key = requestKey(owner, id);
    if (this.#open.has(key)) throw new LocalError(this.repeated);
    const cancel = new AbortController();
    this.#open.set(key, cancel);
    const signal = anySignal(caller, cancel.signal);
    return {
      signal,
      [Symbol.dispose]: () => {
        signal[Symbol.dispose]();
        this.#open.delete(key);
      },
    };
  }

  /** Does nothing if no such request is open. */
  cancel(owner: LocalIpcContext, id: string): void {
    this.#open.get(requestKey(owner, id))?.abort(new LocalError('LOCAL_OPERATION_CANCELED'));
  }
}

/** The page document is part of the key, since two documents may choose the same id. */
export const requestKey = ({ rendererGenerationId }: LocalIpcContext, id: string) =>
  `${rendererGenerationId}:${id}`;
