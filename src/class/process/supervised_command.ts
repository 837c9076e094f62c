/** Runs a program under a helper process, so that nothing of it is left behind. */
import { anySignal } from '../../common/any_signal';
import type { CommandRequest } from '../../native/command/messages';
import { afterSilence } from './after_silence';
import { CommandSession } from './command_session';
import type { NativeProcess } from './native_process';

/** When told to stop, the helper gives the command five seconds, and reports the outcome within two more. */
const STOP_MS = 8000;
const FOLLOW_MS = 100;

/** Thrown when processes of the command may still be running. */
export class UnfinishedCommand extends Error {
  constructor(
    /** Settles when none of the command's processes is left. */
    readonly gone: Promise<void>,
  ) {
    super('A command could not be followed to its end.');
  }
}

export interface CommandCaller {
  /** Ends the command when it fires. */
  signal: AbortSignal;
  onOutput(stream: 'stdout' | 'stderr', bytes: Buffer, missingLines?: number): void;
  /** Called with the command lines of processes that the command would have left behind. They are ended. */
  onLeft?(lines: string[]): void;
}

/**
 * Gives the exit code once none of the command's processes is left; null if the command was ended or never
 * started. The caller can then use the helper process again, if it is alive. After an error it can't.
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

  /**
   * For systems where a process whose parent has died isn't handed to the helper: here all processes are
   * followed from the first one on.
   */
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

  /** Keeps the helper until the last process of the command has gone. */
  private async untilAnswered(answer: Promise<unknown>): Promise<void> {
    this.helper.keepProgramOpen(false);
    await answer.then(
      () => this.helper.dismiss(),
      () => this.endFromOutside(),
    );
  }

  private endFromOutside(): Promise<void> {
    // Only Windows ends everything that a process has started together with it.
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
