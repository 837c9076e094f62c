import { type ChildProcess, spawn } from 'node:child_process';
import { homedir, tmpdir } from 'node:os';
import { join, win32 } from 'node:path';
import { LocalError } from '../../local/local_error';
import type { Reply, Request } from '../../native/messages';
import type { NativeOperations, OperationName, Progress } from '../../native/operations';
import { resolveWindowsPowerShellLocation } from '../windows_powershell';

/** The helper is built beside the main process. Tests name the one that they have built. */
const PROGRAM: string = import.meta.env.VITE_NATIVE_PROGRAM ?? join(import.meta.dirname, 'native.cjs');

export type Input<N extends OperationName> = Parameters<NativeOperations[N]>[0];
export type Output<N extends OperationName> = Awaited<ReturnType<NativeOperations[N]>>;
type ProgressOf<N extends OperationName> = Parameters<NativeOperations[N]>[1];
/** Called with what an operation reports while it runs. The operation goes on when this has answered. */
export type OnNews<N extends OperationName> = (
  news: ProgressOf<N> extends Progress<infer News, infer _> ? News : never,
) => Answer<N> | undefined | Promise<Answer<N> | undefined>;
type Answer<N extends OperationName> = ProgressOf<N> extends Progress<infer _, infer A> ? A : never;

/** The process has ended before it answered, or has a fault, which is in the log. */
export class NoNativeAnswer extends Error {
  constructor(readonly reason: 'died' | 'faulty') {
    super(reason);
  }
}

/**
 * One process of the native helper, which runs one operation at a time. Folders that it holds open are closed
 * with it at the latest.
 */
export class NativeProcess {
  readonly #child: ChildProcess;
  #onReply: ((reply: Reply) => void) | null = null;
  #onGone: (() => void) | null = null;

  /** Whether the process has loaded everything that its operations need. */
  readonly loaded: Promise<boolean>;
  /** Settles when the process no longer exists and all its messages have been handled. */
  readonly gone: Promise<void>;

  constructor() {
    this.#child = spawn(process.execPath, [PROGRAM], {
      ...surroundings(),
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      windowsHide: true,
      // The process gets a session of its own, by which a command can be found after its helper has died.
      detached: process.platform !== 'win32',
    });
    this.#child.on('message', (reply: Reply) => this.#onReply?.(reply));
    // Errors are ignored here, since each of them ends the process, and that is noticed.
    this.#child.on('error', () => undefined);
    this.gone = Promise.all([this.#ended('close'), this.#ended('disconnect')]).then(() => undefined);
    const ready = new Promise<boolean>((resolve) => {
      this.#onReply = (reply) => {
        if ('fault' in reply) console.error(reply.fault);
        resolve('ready' in reply);
      };
    });
    this.loaded = Promise.race([ready, this.gone.then(() => false)]);
    void this.gone.then(() => this.#onGone?.());
  }

  /** Undefined if the process couldn't be started. */
  get pid(): number | undefined {
    return this.#child.pid;
  }

  get isAlive(): boolean {
    return this.#child.connected;
  }

  /**
   * Runs an operation. Rejects with a `LocalError`, with a system error that has a code, or with
   * `NoNativeAnswer`.
   */
  async ask<N extends OperationName>(operation: N, input: Input<N>, onNews?: OnNews<N>): Promise<Output<N>> {
    if (!(await this.loaded) || !this.isAlive) throw new NoNativeAnswer('died');
    /** Set if `onNews` has thrown. The operation is then canceled, but still answers. */
    let refusal: { error: unknown } | null = null;
    const refuse = (error: unknown) => {
      refusal ??= { error };
      this.cancel();
    };
    const answer = new Promise<Output<N>>((resolve, reject) => {
      this.#onReply = (reply) => {
        if ('news' in reply) {
          const answered = Promise.resolve(reply.news).then(onNews as (news: unknown) => unknown);
          void answered.catch(refuse).then((answer) => this.#send({ goOn: answer ?? null }));
        } else if (refusal) reject(refusal.error);
        else if ('value' in reply) resolve(reply.value as Output<N>);
        else reject(errorOf(reply));
      };
      this.#onGone = () => reject(new NoNativeAnswer('died'));
    });
    this.#send({ operation, input });
    return answer;
  }

  /** Asks the running operation to stop in order. It still answers, perhaps that it was done already. */
  cancel(): void {
    this.#send({ cancel: true });
  }

  /** Kills the process, even if it hangs. It is gone when the system has ended its last call. */
  kill(): Promise<void> {
    this.#child.kill('SIGKILL');
    this.keepProgramOpen(false);
    return this.gone;
  }

  /** Lets the process end by itself when it has finished its work. */
  dismiss(): void {
    if (this.#child.connected) this.#child.disconnect();
  }

  /** The main process should stay open for this process only while somebody waits for it. */
  keepProgramOpen(keep: boolean): void {
    const how = keep ? 'ref' : 'unref';
    this.#child[how]();
    this.#child.channel?.[how]();
  }

  #send(request: Request): void {
    // If sending fails, the process has ended, and that is noticed anyway.
    if (this.#child.connected) this.#child.send(request, () => undefined);
  }

  #ended(event: 'close' | 'disconnect'): Promise<unknown> {
    return new Promise((resolve) => this.#child.once(event, resolve));
  }
}

/** Each dead drive that is being looked at takes a thread, so the helper gets more of them. */
const UV_THREADPOOL_SIZE = '16';

/** The folder and environment of the helper. It gets nothing that this program was started with. */
function surroundings(): { cwd: string; env: NodeJS.ProcessEnv } {
  if (process.platform !== 'win32')
    return { cwd: '/', env: { PATH: '/usr/bin:/bin', LANG: 'C', LC_ALL: 'C', UV_THREADPOOL_SIZE } };
  const location = resolveWindowsPowerShellLocation(process.env.SystemRoot ?? process.env.WINDIR);
  if (!location) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
  const { systemRoot } = location;
  const env = {
    SystemRoot: systemRoot,
    WINDIR: systemRoot,
    USERPROFILE: homedir(),
    TEMP: tmpdir(),
    TMP: tmpdir(),
    PATH: win32.join(systemRoot, 'System32'),
    UV_THREADPOOL_SIZE,
  };
  return { cwd: systemRoot, env };
}

function errorOf(reply: Reply): Error {
  if (!('code' in reply)) {
    console.error('fault' in reply ? reply.fault : reply);
    return new NoNativeAnswer('faulty');
  }
  if (reply.code.startsWith('LOCAL_')) return new LocalError(reply.code as LocalError['code']);
  return Object.assign(new Error(reply.code), { code: reply.code });
}
