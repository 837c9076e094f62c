/** A program that runs under a process of the helper, which leaves nothing of it behind. */
import { anySignal } from '../../common/any_signal';
import type { CommandRequest } from '../../native/command/messages';
import { afterSilence } from './after_silence';
import { CommandSession } from './command_session';
import type { NativeProcess } from './native_process';

/** A helper that was told to stop gives the command five seconds, and says within two more how that goes. */
const STOP_MS = 8000;
const FOLLOW_MS = 100;

/** Something of the command may still be at work. */
export class UnfinishedCommand extends Error {
  constructor(
    /** Settles when nothing of it is left. */
    readonly gone: Promise<void>,
  ) {
    super('A command could not be followed to its end.');
  }
}

export interface CommandCaller {
  /** Ends the command. */
  signal: AbortSignal;
  onOutput(stream: 'stdout' | 'stderr', bytes: Buffer, missingLines?: number): void;
  /** What the command would have left behind, by its command lines. It is ended. */
  onLeft?(lines: string[]): void;
}

/**
 * Its exit code, once nothing of it is left; null when it didn't end by itself, or never started. The helper process
 * is the caller's again then, if it lives. After a failure it isn't.
 */
export function runSupervisedCommand(
  helper: NativeProcess,
  request: CommandRequest,
  caller: CommandCaller,
): Promise<number | null> {
  const command = new SupervisedCommand(helper, request);
  return request.supervision === 'helper' ? command.run(caller) : command.runFollowed(caller);
}

class SupervisedCommand {
  private readonly session: CommandSession;
  private ending: Promise<void> | null = null;

  constructor(
    private readonly helper: NativeProcess,
    private readonly request: CommandRequest,
  ) {
    this.session = new CommandSession(helper.pid ?? 0, request.supervision === 'helper' ? 'linux' : 'darwin');
  }

  async run({ signal, onOutput, onLeft }: CommandCaller): Promise<number | null> {
    const { helper, session } = this;
    let deadline: NodeJS.Timeout | undefined;
    let stop = () => {};
    const end = new Promise<number | null>((resolve, reject) => {
      const leave = (gone: Promise<void>) => reject(new UnfinishedCommand(gone));
      const answer = helper.ask('runCommand', this.request, (news) => {
        if ('processes' in news) session.know(news.processes);
        else if ('bytes' in news) onOutput(news.stream, Buffer.from(news.bytes, 'base64'), news.missingLines);
        else if ('left' in news) onLeft?.(news.left);
        else leave(this.untilAnswered(answer));
        return undefined;
      });
      answer.then(
        ({ exitCode }) => resolve(exitCode),
        () => leave(this.endFromOutside()),
      );
      stop = () => {
        helper.cancel();
        deadline = afterSilence(STOP_MS, () => leave(this.endFromOutside()));
      };
    });
    signal.addEventListener('abort', stop);
    if (signal.aborted) stop();
    try {
      return await end;
    } finally {
      clearInterval(deadline);
      signal.removeEventListener('abort', stop);
    }
  }

  /** For a system that gives nobody the processes whose parent has died: they are followed from the first one on. */
  async runFollowed({ signal, ...caller }: CommandCaller): Promise<number | null> {
    const { session, helper } = this;
    if (!(await canSee(session))) return null;
    const lost = new AbortController();
    const following = setInterval(async () => {
      if (!(await canSee(session))) lost.abort();
    }, FOLLOW_MS);
    using either = anySignal(signal, lost.signal);
    try {
      const exitCode = await this.run({ signal: either, ...caller });
      await session.end().catch(() => {
        throw new UnfinishedCommand(this.endFromOutside());
      });
      await helper.gone;
      return lost.signal.aborted ? null : exitCode;
    } finally {
      clearInterval(following);
    }
  }

  /** The helper stays until the last process of the command has gone. */
  private async untilAnswered(answer: Promise<unknown>): Promise<void> {
    this.helper.keepProgramOpen(false);
    await answer.then(
      () => this.helper.dismiss(),
      () => this.endFromOutside(),
    );
  }

  private endFromOutside(): Promise<void> {
    // On Windows, and there alone, the system ends with a process all that it has started.
    this.ending ??=
      process.platform === 'win32'
        ? this.helper.kill()
        : this.session.endInTime().then(() => this.helper.kill());
    return this.ending;
  }
}

const canSee = (session: CommandSession) =>
  session.look().then(
    () => true,
    () => false,
  );
