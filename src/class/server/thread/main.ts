/**
 * The thread for remote files and commands. It holds the connections with servers, whose encryption takes
 * time, and the local files that are moved over them. In the program's main thread, all this would keep
 * terminals from answering a key at once.
 */
import { parentPort } from 'node:worker_threads';
import { keepBytesOfNames } from '../../../common/library_names';
import { say } from '../../../common/say';
import {
  type CallContext,
  memoryOf,
  packed,
  type Reply,
  type Request,
  sendable,
  unpacked,
} from '../messages';
import { ThreadClient } from './thread_client';

type Method = (...args: unknown[]) => unknown;

keepBytesOfNames();

const clients = new Map<number, ThreadClient>();
const running = new Map<number, AbortController>();
const post = (reply: Reply, transfer: ArrayBuffer[] = []) => parentPort?.postMessage(reply, transfer);

// An unexpected error with one server must not end everybody's transfers.
process.on('uncaughtException', (error) => console.error(error));
process.on('unhandledRejection', (error) => console.error(error));

parentPort?.on('message', (request: Request) => {
  if ('start' in request) start(request);
  else if ('cancel' in request) running.get(request.cancel)?.abort();
  else void answer(request);
});

function start({ client, start }: Extract<Request, { start: unknown }>): void {
  try {
    clients.set(client, new ThreadClient(start, (event) => post({ client, event })));
  } catch (error) {
    post({ client, event: { ended: sendable(error) } });
  }
}

async function answer({ client, call, method, args }: Extract<Request, { call: number }>): Promise<void> {
  const stop = new AbortController();
  running.set(call, stop);
  try {
    const target = clients.get(client);
    if (!target) throw new Error(say('NOT_CONNECTED'));
    const about: CallContext = { signal: stop.signal };
    const asked = (target[method] as Method).call(target, about, ...args.map(unpacked));
    const value = packed(await target.watch(asked));
    post({ call, value }, memoryOf(value));
  } catch (error) {
    post({ call, error: sendable(error) });
  } finally {
    running.delete(call);
    if (clients.get(client)?.isOver) clients.delete(client);
  }
}
