import { randomUUID } from 'node:crypto';
import { holdsBytes } from '../../common/byte_names';
import { localErrorLog } from '../../local/error_log';
import { LocalError, localProfileErrorCode } from '../../local/local_error';
import type { LocalErrorCode } from '../../types/local_error_code';
import type {
  LocalTerminalEvent,
  LocalTerminalEventDetail,
  LocalTerminalSnapshot,
  LocalTerminalStartParams,
} from '../../types/local_terminal';
import { RecentOutput } from '../page_document/recent_output';
import type { TerminalClock } from './clock';
import { defaultClock } from './clock';
import { CloseAttempts } from './close_attempts';
import { CwdPolling } from './cwd_polling';
import { DirectoryChange } from './directory_change';
import { prepareLocalDirectoryCommand } from './directory_command';
import { outputPackets } from './output_packets';
import { OutputReceipts } from './output_receipts';
import type { LocalTerminalProfileLease } from './profiles/profiles';
import { spawnLocalTerminalPty } from './pty/pty';
import type { Disposable, LocalTerminalExit, LocalTerminalLaunch, LocalTerminalPty } from './pty/types';

export interface SessionDependencies {
  emit(event: LocalTerminalEvent): void;
  clock?: TerminalClock;
  spawn?: typeof spawnLocalTerminalPty;
  prepareDirectory?: typeof prepareLocalDirectoryCommand;
}

export interface LocalTerminalAgentContext {
  sessionId: string;
  executable: string;
  distribution: string | null;
  cwd: string | null;
}

/**
 * The size in bytes of output that the page hasn't drawn yet. Above the first mark the shell is paused, until
 * the size is below the second one, however long that takes. So a page that hangs makes no command fail.
 */
const HIGH_WATER = 256 * 1024;
const LOW_WATER = 64 * 1024;
/**
 * After a line was entered, the shell takes some time to start its program. Until then it still looks idle.
 */
const COMMAND_START_MS = 150;
/**
 * If a check takes longer, it hangs on a dead disk, while a person waits to hear whether the terminal can be
 * closed.
 */
const READ_LIMIT_MS = 1000;
/** So much output collects only if the shell can't be paused; the terminal is then ended. */
const HARD_LIMIT = 1024 * 1024;

/** A shell in a pseudo-terminal, from the accepted start until its end is confirmed. */
export class LocalTerminalSession {
  private readonly state: LocalTerminalSnapshot;
  private readonly clock: TerminalClock;
  private readonly receipts = new OutputReceipts();
  private readonly closes: CloseAttempts;
  private readonly cwd: CwdPolling;
  private readonly directoryChange: DirectoryChange;
  /** Set from the start of the process to its confirmed exit. */
  private pty: LocalTerminalPty | undefined;
  private listeners: Disposable[] = [];
  /** The first failure. Later ones only follow from it. */
  private failure: LocalErrorCode | undefined;
  private outputComplete = true;
  private paused = false;
  private typedAt = 0;
  private closing = false;
  private forced = false;
  private discardOutput = false;
  private suppressEvents = false;
  private readonly recent = new RecentOutput();
  /** The newest event of each kind except output. Together they describe the terminal's state. */
  private readonly standing = new Map<string, LocalTerminalEventDetail>();
  /** True while no page shows the terminal. */
  private isLeft = false;

  constructor(
    params: LocalTerminalStartParams,
    private readonly lease: LocalTerminalProfileLease,
    private readonly launch: LocalTerminalLaunch,
    private readonly dependencies: SessionDependencies,
    private readonly cancelStartDeadline: () => void,
  ) {
    const { deviceId, profile } = lease;
    this.clock = dependencies.clock ?? defaultClock;
    this.state = {
      deviceId,
      resourceId: `local:${deviceId}`,
      sessionId: randomUUID(),
      requestId: params.requestId,
      profileId: profile.id,
      shell: profile.shell,
      distribution: profile.distribution ?? null,
      state: 'opening',
      initialDirectory: launch.initialDirectory,
      cwd: null,
      cwdSource: 'unavailable',
      homeDirectory: homeOf(profile.shell, launch),
      rows: params.rows,
      cols: params.cols,
      createdAt: this.clock.now(),
      endedAt: null,
      sequence: 0,
    };
    this.closes = new CloseAttempts(this.clock, (error) =>
      this.sendError('LOCAL_OPERATION_TIMEOUT', '关闭终端', '本机终端关闭尚未完成', error),
    );
    this.cwd = new CwdPolling(this.clock, (cwd) => this.updateCwd(cwd));
    this.directoryChange = new DirectoryChange(this.clock);
  }

  get id(): string {
    return this.state.sessionId;
  }

  snapshot(): LocalTerminalSnapshot {
    return { ...this.state };
  }

  /** Starts the shell. Never throws: failures are reported by the session's events. */
  async open(signal: AbortSignal): Promise<void> {
    const spawn = this.dependencies.spawn ?? spawnLocalTerminalPty;
    try {
      this.send({ type: 'status', state: 'opening' });
      signal.throwIfAborted();
      const pty = await spawn(this.launch, { rows: this.state.rows, cols: this.state.cols });
      this.pty = pty;
      this.listeners = [
        pty.onData((text) => this.output(text)),
        pty.onExit((exit) => this.onExit(exit)),
        pty.onError((error) => this.fail('LOCAL_PTY_START_FAILED', error, 'PTY 运行')),
      ];
      if (this.ended) {
        // The terminal was closed during its start. Its exit removes the listeners, and nothing is reported.
        pty.kill(true, this.discardOutput);
        return;
      }
      signal.throwIfAborted();
      this.cancelStartDeadline();
      this.state.state = 'running';
      pty.resize(this.state.cols, this.state.rows);
      this.send({ type: 'status', state: 'running' });
      if (this.state.shell !== 'wsl' && pty.readCwd && !this.closing) this.cwd.start(pty.readCwd);
    } catch (error) {
      this.fail(localProfileErrorCode(error), error, '启动终端');
    }
  }

  /** Whether the shell runs a program, or a loop of its own commands. */
  async isBusy(): Promise<boolean> {
    // If a shell's folder has never been known, its state can't be told either.
    if (this.ended || !this.standing.has('cwd')) return false;
    const untilStarted = this.typedAt + COMMAND_START_MS - this.clock.now();
    if (untilStarted > 0) await this.pause(untilStarted);
    const idle = this.pty?.isIdle?.() ?? true;
    return !(await Promise.race([idle, this.pause(READ_LIMIT_MS).then(() => false)]));
  }

  /** Whether the program in the foreground takes several pasted lines as text. */
  async takesLinesAsText(): Promise<boolean> {
    return (await this.pty?.takesLinesAsText?.()) ?? false;
  }

  /** The names of the programs that would end with the terminal, where the system tells them. */
  async findPrograms(): Promise<string[]> {
    return (await this.pty?.findPrograms?.()) ?? [];
  }

  input(data: string): void {
    const pty = this.requireRunning();
    this.typedAt = this.clock.now();
    this.directoryChange.cancel('LOCAL_REQUEST_CONFLICT');
    this.cwd.wake();
    this.attempt('写入终端', () => pty.write(data));
  }

  /** While the shell is starting, the size is only noted; it is set when the shell runs. */
  resize(rows: number, cols: number): void {
    if (this.ended) throw new LocalError('LOCAL_SESSION_EXITED');
    if (this.closing) throw new LocalError('LOCAL_SESSION_NOT_READY');
    if (rows === this.state.rows && cols === this.state.cols) return;
    this.attempt('调整终端尺寸', () => this.pty?.resize(cols, rows));
    Object.assign(this.state, { rows, cols });
  }

  /** Called when the page has drawn all output up to this event. */
  acknowledge(sequence: number): void {
    const released = this.receipts.acknowledge(sequence);
    if (released === null) throw new LocalError('LOCAL_REQUEST_INVALID');
    if (!released || this.ended) return;
    if (this.paused && this.receipts.pendingBytes < LOW_WATER) this.holdOutput(false);
  }

  /** Called when the page has gone. The shell goes on, and its output waits for no page. */
  leave(): void {
    this.isLeft = true;
    this.receipts.close();
    if (this.paused && !this.ended) this.holdOutput(false);
  }

  /** Called when another page shows the terminal, which may have ended meanwhile. */
  show(): LocalTerminalSnapshot {
    this.isLeft = false;
    const { rows, cols } = this.state;
    this.send({ type: 'replay', data: this.recent.read(), rows, cols });
    for (const detail of [...this.standing.values()]) this.send(detail);
    return this.snapshot();
  }

  /**
   * Types a command into the shell that takes it to another folder. Whether that worked shows when the folder
   * is next read.
   */
  async changeDirectory(caller: AbortSignal, directory: unknown): Promise<void> {
    this.requireRunning();
    const prepare = this.dependencies.prepareDirectory ?? prepareLocalDirectoryCommand;
    const { platform, executable } = this.launch;
    const { shell } = this.state;
    return this.directoryChange.run(
      caller,
      async (signal) => {
        if (await this.isBusy()) throw new LocalError('LOCAL_SESSION_BUSY');
        return prepare({ platform, shell, executable }, directory, signal);
      },
      (command) => this.input(command),
    );
  }

  /** What an agent needs to know to work in this terminal. */
  captureAgentContext(): LocalTerminalAgentContext {
    if (this.ended || this.closing || !this.pty || this.state.state !== 'running')
      throw new LocalError('LOCAL_SESSION_NOT_READY');
    const { sessionId, distribution, cwd } = this.state;
    // No command could be started in a folder whose name isn't made of characters, so such a folder is left
    // out.
    const isNamed = cwd !== null && !holdsBytes(cwd);
    return { sessionId, executable: this.launch.executable, distribution, cwd: isNamed ? cwd : null };
  }

  /**
   * Ends the terminal, and settles when that is confirmed. Output that is still on its way is published,
   * unless it is to be discarded, but nothing waits until it is drawn.
   */
  close(force: boolean, suppressEvents = false, discardOutput = false): Promise<void> {
    this.suppressEvents ||= suppressEvents;
    if (discardOutput) this.recent.clear();
    if (this.ended && !this.pty) return Promise.resolve();
    const startsDiscarding = discardOutput && !this.discardOutput;
    this.discardOutput ||= discardOutput;
    if (this.discardOutput) this.outputComplete = false;
    const pending = this.closes.pending(force);
    if (pending) {
      if (startsDiscarding) this.release(() => this.kill(force));
      return pending;
    }
    this.closing = true;
    this.directoryChange.cancel('LOCAL_SESSION_NOT_READY');
    this.cwd.stop();
    this.cancelStartDeadline();
    if (!this.pty) {
      this.finish({ exitCode: null, signal: null });
      return Promise.resolve();
    }
    // Begun before the kill, which may report the exit before it returns.
    const attempt = this.closes.begin(force);
    this.release(() => {
      // The terminal must be read while it shuts down, even if nothing more is published.
      this.pty?.resume();
      this.paused = false;
      // After a forced kill a normal one would have no further effect.
      if (force || startsDiscarding || !this.forced) this.kill(force);
    });
    return attempt;
  }

  /** Reports a failure of the terminal, and ends it. Only the first failure counts. */
  fail(code: LocalErrorCode, error?: unknown, operation = '运行终端'): void {
    if (this.ended || this.failure) return;
    this.failure = code;
    if (code === 'LOCAL_OUTPUT_OVERFLOW') this.outputComplete = false;
    this.sendError(code, operation, '本机终端会话未完成', error);
    this.close(true).catch(leaveToRetry);
  }

  private pause(milliseconds: number): Promise<void> {
    return new Promise((over) => this.clock.schedule(over, milliseconds));
  }

  private get ended(): boolean {
    return this.state.endedAt !== null;
  }

  private requireRunning(): LocalTerminalPty {
    if (this.ended) throw new LocalError('LOCAL_SESSION_EXITED');
    if (this.closing || this.state.state !== 'running' || !this.pty)
      throw new LocalError('LOCAL_SESSION_NOT_READY');
    return this.pty;
  }

  /**
   * It is unknown what a failed call has done to the terminal, so the terminal is ended and the call isn't
   * repeated.
   */
  private attempt(operation: string, call: () => void): void {
    try {
      call();
    } catch (error) {
      this.fail('LOCAL_PTY_START_FAILED', error, operation);
      throw new LocalError('LOCAL_SESSION_EXITED');
    }
  }

  private output(text: string): void {
    this.cwd.wake();
    if (this.ended || this.discardOutput || this.failure === 'LOCAL_OUTPUT_OVERFLOW') return;
    const packets = outputPackets(text);
    const bytes = packets.reduce((sum, packet) => sum + packet.bytes, 0);
    if (this.receipts.pendingBytes + bytes >= HARD_LIMIT) {
      this.fail('LOCAL_OUTPUT_OVERFLOW');
      return;
    }
    for (const packet of packets) {
      // Sending the previous packet may have closed the terminal.
      if (this.ended || this.suppressEvents || this.discardOutput) break;
      if (!this.isLeft) this.receipts.add(this.state.sequence + 1, packet.bytes);
      this.recent.add(packet.data);
      this.send({ type: 'data', data: packet.data });
    }
    if (!this.closing && !this.paused && this.receipts.pendingBytes >= HIGH_WATER) this.holdOutput(true);
  }

  private holdOutput(hold: boolean): void {
    try {
      if (hold) this.pty?.pause();
      else this.pty?.resume();
      this.paused = hold;
    } catch (error) {
      this.fail('LOCAL_PTY_START_FAILED', error, '控制终端输出');
    }
  }

  private updateCwd(cwd: string | null): void {
    if (cwd === this.state.cwd) return;
    const cwdSource = cwd === null ? 'unavailable' : 'process';
    Object.assign(this.state, { cwd, cwdSource });
    this.send({ type: 'cwd', cwd, cwdSource, distribution: this.state.distribution });
  }

  /** Errors are only logged: the next close tries again. */
  private release(call: () => void): void {
    try {
      call();
    } catch (error) {
      const { shell } = this.state;
      const summary = '请求终端进程退出失败';
      localErrorLog.write({
        operation: '释放终端资源',
        code: 'LOCAL_PTY_START_FAILED',
        summary,
        shell,
        error,
      });
    }
  }

  private kill(force: boolean): void {
    this.forced ||= force;
    this.pty?.kill(this.forced, this.discardOutput);
  }

  private onExit(exit: LocalTerminalExit): void {
    if (this.paused && !exit.outputRead && !this.failure) {
      // The output that the terminal still held is lost.
      this.failure = 'LOCAL_OUTPUT_OVERFLOW';
      this.outputComplete = false;
      this.sendError('LOCAL_OUTPUT_OVERFLOW', '处理终端输出', '终端退出时输出未完全确认');
    }
    this.finish(exit);
  }

  private finish({ exitCode, signal }: Omit<LocalTerminalExit, 'outputRead'>): void {
    this.directoryChange.cancel('LOCAL_SESSION_EXITED');
    this.cwd.stop();
    for (const listener of this.listeners.splice(0)) listener.dispose();
    this.pty = undefined;
    this.cancelStartDeadline();
    this.lease.release();
    this.closes.finish();
    if (this.ended) return;
    const endedAt = this.clock.now();
    const state = this.failure ? 'error' : this.closing ? 'stopped' : 'exited';
    Object.assign(this.state, { endedAt, state });
    this.send({ type: 'exit', state, exitCode, signal, endedAt, outputComplete: this.outputComplete });
    this.receipts.close();
  }

  private sendError(code: LocalErrorCode, operation: string, summary: string, error?: unknown): void {
    localErrorLog.write({ operation, code, summary, shell: this.state.shell, error });
    this.send({ type: 'error', code, error: summary });
  }

  private send(detail: LocalTerminalEventDetail): void {
    if (this.suppressEvents) return;
    if (detail.type !== 'data' && detail.type !== 'replay') this.standing.set(detail.type, detail);
    if (this.isLeft) return;
    const { deviceId, sessionId, requestId } = this.state;
    this.state.sequence += 1;
    const { sequence } = this.state;
    const timestamp = this.clock.now();
    this.dependencies.emit({ ...detail, deviceId, sessionId, requestId, sequence, timestamp });
  }
}

/**
 * For closes that nobody waits for. A close that wasn't confirmed in time has been logged already, and the
 * session stays in the list, so that it can be closed again.
 */
export function leaveToRetry(): void {}

function homeOf(shell: string, { platform, environment }: LocalTerminalLaunch): string | null {
  if (shell === 'wsl') return null;
  return (platform === 'win32' ? environment.USERPROFILE : environment.HOME) ?? null;
}
