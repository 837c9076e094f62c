import { shallowReactive } from 'vue';
import type { LocalTerminalEvent, LocalTerminalState } from '../../../types/local_terminal';
import type { ServiceResult } from '../../../types/service_result';
import { codeOf } from '../../failure';
import type { LastOutput, TerminalSize } from '../session/transport';
import { inputPackets } from './input_packets';

/** The most rows or columns that the service accepts. */
const MAX_CELLS = 1000;

export interface LocalSessionState {
  /** "idle" means that no shell has been started yet. */
  status: 'idle' | LocalTerminalState;
  /** The folder that the shell is in; null when it is unknown. */
  cwd: string | null;
  /** The shell runs a program, which would end with the shell. */
  busy: boolean;
  /** The session is being closed. */
  stopping: boolean;
  /** The last close could not be confirmed: only a forced one helps now. */
  closeFailed: boolean;
  /** Some of the output is missing. */
  outputIncomplete: boolean;
  /** The code of the last error. */
  error: string | undefined;
  exitCode: number | null;
  /** The number of the signal that ended the shell, if one did. */
  signal: number | null;
}

/**
 * The life of one shell, from its start to its end. Late answers and events are recognised because another
 * run has taken its place.
 */
interface Run {
  requestId: string;
  /** Empty until the first event or the answer to the start brings the id. */
  sessionId: string;
  /** The rows and columns that the shell has. */
  size: string;
  /** Further output is neither drawn nor acknowledged. */
  discardOutput: boolean;
  /** Resolves when the terminal has taken all output so far. */
  drawn: Promise<unknown>;
  /** The shell is gone, though its last output may still be on the way to the screen. */
  ended: boolean;
}

const initialState = (status: LocalSessionState['status']): LocalSessionState => ({
  status,
  cwd: null,
  busy: false,
  stopping: false,
  closeFailed: false,
  outputIncomplete: false,
  error: undefined,
  exitCode: null,
  signal: null,
});

/** The page's side of a terminal on this machine. It can run one shell after the other. */
export class LocalTerminalSessionClient {
  readonly state = shallowReactive(initialState('idle'));
  private run: Run | undefined;
  private destroyed = false;
  private readonly unsubscribe = window.local_terminal_callbacks.on((event) => this.receive(event));

  constructor(
    /** Resolves when the terminal has taken the text. */
    private readonly draw: (text: string) => Promise<void>,
    private readonly replay: (output: LastOutput) => void = () => {},
  ) {}

  get id(): string {
    return this.run?.sessionId ?? '';
  }

  /** A shell has been started and has not ended. */
  get active(): boolean {
    const { status } = this.state;
    return this.run?.ended === false && (status === 'opening' || status === 'running');
  }

  /** The shell takes input. */
  get ready(): boolean {
    const { status, stopping, closeFailed } = this.state;
    return this.active && status === 'running' && !stopping && !closeFailed;
  }

  async start(
    profileId: string,
    size: Pick<TerminalSize, 'rows' | 'cols'>,
    workingDirectory: string | null = null,
  ): Promise<void> {
    if (this.destroyed || this.active || this.state.stopping) return;
    const requestId = crypto.randomUUID();
    const [rows, cols] = [clampCells(size.rows), clampCells(size.cols)];
    const run = newRun({ requestId, size: sizeText(rows, cols) });
    this.run = run;
    Object.assign(this.state, initialState('opening'));
    const params = { requestId, profileId, workingDirectory, rows, cols };
    const { localTerminal } = window;
    const call =
      workingDirectory === null ? localTerminal.start(params) : localTerminal.startFromDirectory(params);
    const answer = await call;
    if (run !== this.run || run.ended) return;
    if (answer.ok) {
      run.sessionId = answer.data.sessionId;
      return;
    }
    run.ended = true;
    const error = codeOf(answer);
    const status = error === 'LOCAL_OPERATION_CANCELED' ? 'stopped' : 'error';
    Object.assign(this.state, { status, error, closeFailed: false });
  }

  /** Takes over a shell that was left running by an earlier page; false when the shell is gone for good. */
  async resume(sessionId: string): Promise<boolean> {
    const run = newRun({ sessionId });
    this.run = run;
    Object.assign(this.state, initialState('opening'));
    const { ok } = await window.localTerminal.resume(sessionId);
    if (!ok && run === this.run) {
      this.run = undefined;
      Object.assign(this.state, initialState('idle'));
    }
    return ok;
  }

  /** Asks whether the shell runs a program at this moment: `state.busy` may be a second old. */
  async isBusy(): Promise<boolean> {
    if (!this.active || this.id === '') return this.state.busy;
    const answer = await window.localTerminal.isBusy(this.id);
    return !answer.ok || answer.data !== false;
  }

  async takesLinesAsText(): Promise<boolean> {
    const answer = await window.localTerminal.takesLinesAsText(this.id);
    return answer.ok && answer.data === true;
  }

  /** The names of the programs that would end with the terminal, where the system tells them. */
  async findPrograms(): Promise<string[]> {
    const answer = await window.localTerminal.findPrograms(this.id);
    return answer.ok ? answer.data : [];
  }

  /** True when the shell took all of the text. */
  async input(text: string): Promise<boolean> {
    if (text === '' || !this.ready) return false;
    const sessionId = this.id;
    const calls = inputPackets(text).map((data) => window.localTerminal.input({ sessionId, data }));
    return this.succeed(Promise.all(calls));
  }

  /**
   * Tells the shell its size. While it is still starting this does nothing; the pane calls again when the
   * shell is ready.
   */
  async resize({ rows, cols }: Pick<TerminalSize, 'rows' | 'cols'>): Promise<boolean> {
    const { run } = this;
    const isPossible = [rows, cols].every((cells) => cells >= 1 && cells <= MAX_CELLS);
    if (!run || !isPossible || !this.ready) return false;
    const size = sizeText(rows, cols);
    if (size === run.size) return true;
    run.size = size;
    const taken = await this.succeed(
      Promise.all([window.localTerminal.resize({ sessionId: run.sessionId, rows, cols })]),
    );
    if (!taken && run.size === size) run.size = '';
    return taken;
  }

  /**
   * Goes to a folder as if the person had typed the command. If that can't be done, the result is the error
   * code.
   */
  async changeDirectory(path: string): Promise<string | undefined> {
    if (!this.ready) return 'LOCAL_SESSION_NOT_READY';
    if (this.state.busy) return 'LOCAL_SESSION_BUSY';
    const answer = await window.localTerminal.changeDirectory({ sessionId: this.id, path });
    return answer.ok ? undefined : codeOf(answer);
  }

  /** Ends the shell and keeps the terminal; true when the shell has ended. */
  async disconnect(force = false, discardOutput = false): Promise<boolean> {
    const { run, state } = this;
    if (state.stopping) return false;
    if (!run) return true;
    run.discardOutput ||= discardOutput;
    if (!run.ended) {
      state.stopping = true;
      const answer = await this.close(run, force);
      if (run !== this.run) return false;
      state.stopping = false;
      if (!answer.ok && !run.ended) {
        state.closeFailed = true;
        return false;
      }
      state.closeFailed = false;
      if (!run.ended) {
        // A start that was cancelled brings no exit event.
        run.ended = true;
        state.status = 'stopped';
      }
    }
    await run.drawn;
    return true;
  }

  /** Ends the shell together with the terminal; false when that could not be confirmed. */
  async destroy(): Promise<boolean> {
    this.unsubscribe();
    this.destroyed = true;
    const { run } = this;
    this.run = undefined;
    if (!run) return true;
    const isOver = run.ended;
    const { ok } = await this.close({ ...run, discardOutput: true }, false);
    return isOver || ok;
  }

  private close(
    { requestId, sessionId, discardOutput }: Run,
    force: boolean,
  ): Promise<ServiceResult<unknown>> {
    const target = sessionId ? { sessionId } : { requestId };
    return window.localTerminal.disconnect({ target, force, discardOutput });
  }

  private receive(event: LocalTerminalEvent): void {
    const { run, state } = this;
    if (!run || run.ended || (event.requestId !== run.requestId && event.sessionId !== run.sessionId)) return;
    // The answer to the start, which also has the id, may come later than this event.
    run.sessionId = event.sessionId;
    if (event.type === 'replay') this.replay(event);
    else if (event.type === 'data') this.receiveOutput(run, event);
    else if (event.type === 'status') state.status = event.state;
    // The shell reports its folder at each prompt, and null while a program runs.
    else if (event.type === 'cwd') Object.assign(state, { cwd: event.cwd, busy: event.cwd === null });
    else if (event.type === 'error') state.error = event.code;
    else void this.receiveExit(run, event);
  }

  /** Draws output and acknowledges it. The main process pauses the shell while too much is unacknowledged. */
  private receiveOutput(
    run: Run,
    { data, sessionId, sequence }: LocalTerminalEvent & { type: 'data' },
  ): void {
    if (run.discardOutput) {
      this.state.outputIncomplete = true;
      return;
    }
    const drawn = this.draw(data).then(() => {
      void window.localTerminal.acknowledgeOutput({ sessionId, sequence });
    });
    // The terminal draws in order, so when the last piece is drawn, all are.
    run.drawn = drawn;
  }

  private async receiveExit(run: Run, event: LocalTerminalEvent & { type: 'exit' }): Promise<void> {
    run.ended = true;
    await run.drawn;
    if (run !== this.run) return;
    const { state: status, exitCode, signal, outputComplete } = event;
    const outputIncomplete = this.state.outputIncomplete || !outputComplete;
    Object.assign(this.state, {
      status,
      exitCode,
      signal,
      outputIncomplete,
      cwd: null,
      busy: false,
      closeFailed: false,
    });
  }

  /**
   * True when all calls succeeded. The code of a failure is kept, unless the shell has ended meanwhile, which
   * explains it.
   */
  private async succeed(calls: Promise<ServiceResult<unknown>[]>): Promise<boolean> {
    const { run } = this;
    const answers = await calls;
    const failure = answers.find((answer) => !answer.ok);
    if (failure && run === this.run && this.active) this.state.error = codeOf(failure);
    return failure === undefined;
  }
}

const newRun = (known: Partial<Run>): Run => ({
  requestId: '',
  sessionId: '',
  size: '',
  discardOutput: false,
  drawn: Promise.resolve(),
  ended: false,
  ...known,
});

const sizeText = (rows: number, cols: number) => `${rows}x${cols}`;
const clampCells = (cells: number) => Math.min(MAX_CELLS, Math.max(1, cells));
