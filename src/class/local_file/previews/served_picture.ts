import { randomUUID } from 'node:crypto';
import { anySignal } from '../../../common/any_signal';
import { LocalError } from '../../../local/local_error';
import { localFileErrorCode } from '../../../local/path';
import type { LocalPreviewImage } from '../../../local/preview_format';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { callerSignal } from '../../page_document/caller';
import type { OpenFile } from '../open_file';
import type { ByteRange } from './byte_range';

/** A page that has left a preview open loses its picture by then. */
const LIFE_MS = 15 * 60 * 1000;
const BODY_LIMIT_MS = 30_000;
/** A browser asks again while it still reads; more is a fault. */
const MAX_BODIES = 2;
const CHUNK_BYTES = 64 * 1024;

/** A picture of this machine that one page document may load, from the file that was looked at. */
export class ServedPicture {
  readonly id = randomUUID();
  readonly size: number;
  /** Fires when it is served no more. */
  readonly #closed = new AbortController();
  readonly #signal: AbortSignal;
  #bodies = 0;
  #failure: unknown;

  constructor(
    readonly owner: LocalIpcContext,
    readonly requestId: string,
    readonly file: OpenFile,
    readonly mimeType: LocalPreviewImage['mimeType'],
    onClosed: () => void,
  ) {
    this.size = Number(file.info.size);
    this.#signal = anySignal(callerSignal(owner), this.#closed.signal);
    const end = setTimeout(() => this.close(), LIFE_MS).unref();
    this.#closed.signal.addEventListener('abort', () => {
      clearTimeout(end);
      onClosed();
    });
  }

  close(): void {
    this.#closed.abort(new LocalError('LOCAL_PREVIEW_EXPIRED'));
  }

  /** No longer once its page has gone. */
  get isOpen(): boolean {
    return !this.#signal.aborted;
  }

  /** Fails when it has been closed, or the file could not be read to its end before. */
  requireOpen(): void {
    this.#signal.throwIfAborted();
    if (this.#failure) throw this.#failure;
  }

  /** Read piece by piece, as the page takes it. */
  body({ start, end }: ByteRange, request: AbortSignal): ReadableStream<Uint8Array> {
    if (this.#bodies >= MAX_BODIES) throw new LocalError('LOCAL_RESOURCE_LIMIT');
    const left = new AbortController();
    const limit = new AbortController();
    const signal = anySignal(this.#signal, request, left.signal, limit.signal);
    signal.throwIfAborted();
    const timer = setTimeout(() => limit.abort(), BODY_LIMIT_MS).unref();
    this.#bodies++;
    let position = start;
    let reading = Promise.resolve();
    const pull = async (controller: ReadableStreamDefaultController<Uint8Array>) => {
      const bytes = await this.file.read(position, Math.min(CHUNK_BYTES, end - position + 1), signal);
      await this.file.requireUnwritten();
      signal.throwIfAborted();
      controller.enqueue(bytes);
      position += bytes.length;
      if (position <= end) return;
      controller.close();
      left.abort();
    };
    return new ReadableStream<Uint8Array>(
      {
        start: (controller) => {
          signal.addEventListener('abort', () => {
            clearTimeout(timer);
            if (!left.signal.aborted) controller.error(new Error('Preview stream canceled.'));
            // A read that is under way still counts.
            void reading.finally(() => this.#bodies--);
          });
        },
        pull: (controller) => {
          reading = pull(controller).catch((error) => {
            if (signal.aborted) return;
            this.#failure = new LocalError(localFileErrorCode(error));
            controller.error(new Error('Preview stream unavailable.'));
            left.abort();
          });
          return reading;
        },
        cancel: () => left.abort(),
      },
      { highWaterMark: 0 },
    );
  }
}
