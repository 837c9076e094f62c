import { randomUUID } from 'node:crypto';
import { anySignal } from '../../../common/any_signal';
import { LocalError } from '../../../local/local_error';
import { localFileErrorCode } from '../../../local/path';
import type { LocalPreviewImage } from '../../../local/preview_format';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { callerSignal } from '../../page_document/caller';
import type { OpenFile } from '../open_file';
import type { ByteRange } from './byte_range';

/** If a page leaves its preview open for longer than this, the picture is closed. */
const LIFE_MS = 15 * 60 * 1000;
const BODY_LIMIT_MS = 30_000;
/** A browser may ask again while it is still reading; more requests at once are a fault. */
const MAX_BODIES = 2;
const CHUNK_BYTES = 64 * 1024;

/** A local picture that one page document may load. It is read from the very file that was previewed. */
export class ServedPicture {
  readonly id = randomUUID();
  readonly size: number;
  /** Aborted when the picture is closed. */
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

  /** False once the picture is closed or its page has gone. */
  get isOpen(): boolean {
    return !this.#signal.aborted;
  }

  /** Throws if the picture has been closed, or reading the file has failed before. */
  requireOpen(): void {
    this.#signal.throwIfAborted();
    if (this.#failure) throw this.#failure;
  }

  /** The bytes of the picture, read piece by piece as the page takes them. */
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
            // The request counts until its last read has ended.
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
