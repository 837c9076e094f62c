import type { MessagePort } from 'node:worker_threads';
import { startThread } from '../../common/thread';
import {
  packed,
  type Reply,
  type Request,
  received,
  sendable,
  type ThreadClientEvent,
  unpacked,
} from './messages';
import type { ThreadClient, ThreadClientStart } from './thread/thread_client';

export interface CallLimits {
  /** Asks the call to stop. The call still gives an answer. */
  signal?: AbortSignal;
}

export type Method = Exclude<keyof ThreadClient, 'isOver' | 'watch'>;
export type Arguments<M extends Method> =
  Parameters<ThreadClient[M]> extends [unknown, ...infer Rest] ? Rest : [];
export type Result<M extends Method> = Awaited<ReturnType<ThreadClient[M]>>;

interface OpenCall {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/** The program's side of the thread for remote files, which serves all connections. */
class FileThread {
  readonly worker = startThread('file_thread');
  private readonly calls = new Map<number, OpenCall>();
  private readonly clients = new Map<number, (event: ThreadClientEvent) => void>();
  private lastId = 0;
  /** Why the thread has ended. Only what no program survives ends it, such as a lack of memory. */
  private end: Error | undefined;

  constructor(onEnd: () => void) {
    let cause = new Error('The thread for remote files has ended.');
    this.worker.on('message', (reply: Reply) => this.take(reply));
    this.worker.on('error', (error) => {
      console.error(error);
      cause = error;
    });
    this.worker.on('exit', () => {
      this.end = cause;
      onEnd();
      for (const { reject } of this.calls.values()) reject(cause);
      for (const onEvent of [...this.clients.values()]) onEvent({ ended: sendable(cause) });
    });
  }

  /** Starts a client in the thread, and gives the number under which it is called. */
  connect(start: ThreadClientStart, onEvent: (event: ThreadClientEvent) => void): number {
    this.lastId += 1;
    this.clients.set(this.lastId, onEvent);
    this.post({ client: this.lastId, start }, start.transport && [start.transport]);
    return this.lastId;
  }

  call<M extends Method>(
    client: number,
    method: M,
    args: Arguments<M>,
    { signal }: CallLimits = {},
  ): Promise<Result<M>> {
    this.lastId += 1;
    const call = this.lastId;
    const cancel = () => this.post({ cancel: call });
    return new Promise<unknown>((resolve, reject) => {
      if (this.end) throw this.end;
      this.calls.set(call, { resolve, reject });
      this.post({ client, call, method, args: args.map(packed) });
      if (signal?.aborted) cancel();
      signal?.addEventListener('abort', cancel);
    }).finally(() => signal?.removeEventListener('abort', cancel)) as Promise<Result<M>>;
  }

  /** Passes on no more events of this client. */
  forget(client: number): void {
    this.clients.delete(client);
  }

  private post(request: Request, transfer: readonly MessagePort[] = []): void {
    this.worker.postMessage(request, transfer);
  }

  private take(reply: Reply): void {
    if ('event' in reply) this.clients.get(reply.client)?.(reply.event);
    else {
      const open = this.calls.get(reply.call);
      this.calls.delete(reply.call);
      if ('error' in reply) open?.reject(received(reply.error));
      else open?.resolve(unpacked(reply.value));
    }
  }
}

let running: FileThread | undefined;

/** Gives the thread, which starts with the first connection and stays. */
export function fileThread(): FileThread {
  running ??= new FileThread(() => {
    running = undefined;
  });
  return running;
}
