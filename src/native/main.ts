/**
 * The helper program. It holds files while it changes them, in a process of its own, so that a network
 * folder that hangs stops neither the program nor another operation. It does one thing at a time, and
 * what it has begun it ends, also when the program has gone.
 */
import { CodedError } from '../common/errors';
import type { Reply, Request } from './messages';
import type { Progress } from './operations';

/** The ways out that end a program halfway; this one leaves when nobody is connected any more. */
const IGNORED_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];

type Operation = (input: unknown, progress: Progress<unknown>) => unknown;

/** Where the program has put this process; an operation may stand elsewhere meanwhile. */
const HOME = process.cwd();

let running: AbortController | null = null;

void start().catch(async (error) => {
  await say({ fault: String(error) });
  process.exit(1);
});

async function start(): Promise<void> {
  const { operations } = await (process.platform === 'win32'
    ? import('./windows/operations')
    : import('./posix/operations'));
  for (const signal of IGNORED_SIGNALS) process.on(signal, () => undefined);
  process.on('disconnect', () => running?.abort());
  process.on('message', (request: Request) => {
    if ('cancel' in request) running?.abort();
    else void answer(operations[request.operation] as Operation, request.input);
  });
  await say({ ready: true });
}

async function answer(operation: Operation, input: unknown): Promise<void> {
  running = new AbortController();
  let reply: Reply;
  try {
    reply = { value: (await operation(input, { tell, canceled: running.signal })) ?? null };
  } catch (error) {
    reply = failure(error);
  }
  running = null;
  // Whatever it stood in may be unmounted from now on.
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

async function tell(news: unknown): Promise<void> {
  await say({ news });
  await new Promise(setImmediate);
}

/** Settles also when nobody listens any more. */
function say(reply: Reply): Promise<void> {
  return new Promise((resolve) => {
    if (process.connected) process.send?.(reply, undefined, undefined, () => resolve());
    else resolve();
  });
}
