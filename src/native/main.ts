/**
 * The helper program. It holds files while it changes them, in a process of its own, so that a network
 * folder that hangs stops neither the program nor another operation. It does one thing at a time, and
 * what it has begun it ends, also when the program has gone.
 */
import { CodedError } from '../common/errors';
import type { Reply, Request } from './messages';
import type { Progress } from './operations';

/**
 * Signals that would end this program halfway through an operation. It ends by itself when nobody is
 * connected any more.
 */
const IGNORED_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];

type Operation = (input: unknown, progress: Progress<unknown, unknown>) => unknown;

/** The folder that the program has started this process in. An operation may work in another one. */
const HOME = process.cwd();

/** Pause between two messages of an operation that only says how far it has come. */
const NEWS_MS = 50;

let running: AbortController | null = null;
let goOn: ((answer?: unknown) => void) | null = null;

// With a name of its own, the helper survives a `pkill node` by which somebody means a server of theirs.
process.title = 'kv-term-helper';

void start().catch(async (error) => {
  await say({ fault: String(error) });
  process.exit(1);
});

async function start(): Promise<void> {
  const { operations } = await (process.platform === 'win32'
    ? import('./windows/operations')
    : import('./posix/operations'));
  for (const signal of IGNORED_SIGNALS) process.on(signal, () => undefined);
  process.on('disconnect', () => {
    running?.abort();
    goOn?.();
  });
  process.on('message', (request: Request) => {
    if ('cancel' in request) running?.abort();
    else if ('goOn' in request) goOn?.(request.goOn);
    else void answer(operations[request.operation] as Operation, request.input);
  });
  await say({ ready: true });
}

async function answer(operation: Operation, input: unknown): Promise<void> {
  running = new AbortController();
  let reply: Reply;
  try {
    reply = { value: (await operation(input, progressOf(running.signal))) ?? null };
  } catch (error) {
    reply = failure(error);
  }
  running = null;
  // Leaves the folder that the operation worked in, which may be unmounted from now on.
  process.chdir(HOME);
  await say(reply);
}

function failure(error: unknown): Reply {
  if (error instanceof CodedError) return { code: String(error.code) };
  // Node's own mistakes have codes as well, such as "ERR_INVALID_ARG_TYPE".
  const code = error instanceof Error && 'code' in error ? String(error.code) : '';
  if (/^E[A-Z0-9]+$/.test(code)) return { code };
  return { fault: error instanceof Error ? String(error.stack) : String(error) };
}

function progressOf(canceled: AbortSignal): Progress<unknown, unknown> {
  let last = 0;
  return {
    canceled,
    get isDue() {
      return performance.now() - last > NEWS_MS;
    },
    async tell(news) {
      if (!process.connected) return undefined;
      const answer = new Promise<unknown>((resolve) => {
        goOn = resolve;
      });
      await say({ news });
      await answer;
      last = performance.now();
      return answer;
    },
  };
}

/** Sends a message. Settles also when nobody listens any more. */
function say(reply: Reply): Promise<void> {
  return new Promise((resolve) => {
    if (process.connected) process.send?.(reply, undefined, undefined, () => resolve());
    else resolve();
  });
}
