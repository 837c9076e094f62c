/*
 * Runs the disposer and the Windows terminal against a scripted terminal, so that order, timing
 * and outcome can be checked without a console. The script writes its calls into one list; each
 * test changes its state or fires its events by hand, and moves a fake clock between these steps.
 * The first three tests use the disposer directly, the next two go through `startWindowsPty`, and
 * the last tries both ways in. Nothing ends by itself: a close completes only after a test has
 * both ended the reader and set an exit code.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { localConptyDisposer } from './conpty_disposal';
import type { ConptyLibrary } from './conpty_library';
import type { LocalTerminalExit } from './types';
import { startWindowsPty } from './windows_pty';

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());
/**
 * Also lets waiting promises go on, so `pass(0)` is enough to see a completion without moving the
 * clock.
 */
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);

/** Stands in for the library's terminal, and notes the order of all calls. */
class ScriptedTerminal {
  readonly calls: string[] = [];
  /**
   * `terminate` only notes the call. The reader counts as ended when a test calls `endReader`, so
   * a stop that was asked for and a stop that happened stay apart.
   */
  readonly reader = Object.assign(new EventEmitter(), {
    threadId: 5,
    terminate: vi.fn(async () => void this.calls.push('stop reader')),
  });
  readonly output = Object.assign(new EventEmitter(), { readyState: 'open', readableEnded: false });
  /**
   * Not empty at first, so that the first test can see that disposing drops what was waiting.
   */
  readonly _deferreds: unknown[] = ['typed too early'];
  readonly _agent = {
    _useConpty: true,
    _useConptyDll: true,
    _pty: 7,
    _ptyNative: { kill: (id: number, dll: boolean) => void this.calls.push(`close console ${id} ${dll}`) },
    _inSocket: { destroy: () => void this.calls.push('close input') },
    _outSocket: this.output,
    _conoutSocketWorker: { dispose: () => void this.calls.push('drain'), _worker: this.reader },
    exitCode: undefined as number | undefined,
  };
  private readonly exits: ((exit: { exitCode: number }) => void)[] = [];
  onData = () => ({ dispose: () => undefined });
  onExit = (listener: (exit: { exitCode: number }) => void) => {
    this.exits.push(listener);
    return { dispose: () => undefined };
  };
  on = vi.fn();
  write = vi.fn();
  resize = vi.fn();
  pause = vi.fn();
  resume = vi.fn();
  kill = vi.fn();

  /** The library reports the exit when its pipe has closed. */
  closePipe(): void {
    // The 0 is deliberately not the code in `_agent.exitCode`. A test that sets 3 there and gets 3
    // shows that the code given here isn't used.
    for (const listener of this.exits) listener({ exitCode: 0 });
  }
  endOutput(): void {
    this.output.readableEnded = true;
    this.output.emit('end');
  }
  endReader(): void {
    // Changed before the event, so that a listener which looks at the reader finds it already
    // gone.
    this.reader.threadId = -1;
    this.reader.emit('exit', 1);
  }
  listeners = () => [...this.output.eventNames(), ...this.reader.eventNames()];
}

/**
 * The input must go first, then the console with the number from `_pty`.
 */
const CLOSED = ['close input', 'close console 7 true'];

/** The outcome of a completion so far, without waiting for it. */
function watch(completion: Promise<number>): { outcome?: unknown } {
  // Stays empty while the completion is pending, so `{}` in an expectation means "not settled
  // yet". A failure becomes a pair of message and cause.
  const seen: { outcome?: unknown } = {};
  completion.then(
    (code) => Object.assign(seen, { outcome: code }),
    (error: Error) => Object.assign(seen, { outcome: [error.message, error.cause] }),
  );
  return seen;
}

test('the console closes only between the connection of its output and the end of its reader', async () => {
  const terminal = new ScriptedTerminal();
  terminal.output.readyState = 'opening';
  const dispose = localConptyDisposer(terminal);
  const completion = dispose();
  const seen = watch(completion);
  expect(dispose()).toBe(completion);
  expect(terminal._deferreds).toEqual([]);
  expect(terminal.calls).toEqual([]);
  terminal.output.emit('connect');
  expect(terminal.calls).toEqual([...CLOSED, 'drain']);
  await pass(999);
  terminal.endReader();
  // The reader has ended but there is no exit code yet, so the completion must wait. No event
  // announces the code: it has to be noticed within the next 10 ms.
  await pass(50);
  expect(seen).toEqual({});
  terminal._agent.exitCode = -1_073_741_510;
  await pass(10);
  expect(seen.outcome).toBe(-1_073_741_510);
  expect(terminal.listeners()).toEqual([]);
  // A finished disposal gives the same promise again and touches nothing, even when asked to
  // discard.
  expect(dispose(true)).toBe(completion);
  expect(terminal.calls).toHaveLength(3);
  expect(vi.getTimerCount()).toBe(0);
});

test('the reader is stopped as soon as nothing more is to be read, and once', async () => {
  const start = (prepare: (terminal: ScriptedTerminal) => void, discard = false) => {
    const terminal = new ScriptedTerminal();
    prepare(terminal);
    const dispose = localConptyDisposer(terminal);
    return { terminal, dispose, seen: watch(dispose(discard)) };
  };
  // The output ended before anyone listened, so its end can be known only from `readableEnded`.
  const ended = start((terminal) => terminal.endOutput());
  expect(ended.terminal.calls).toEqual([...CLOSED, 'drain', 'stop reader']);

  const discarded = start(() => undefined, true);
  expect(discarded.terminal.calls).toEqual([...CLOSED, 'stop reader']);

  // Draining has begun when the wish to discard arrives. That stops the reader once; the later
  // calls and the end of the output must not stop it again.
  const upgraded = start(() => undefined);
  await pass(100);
  for (const discard of [true, false, true]) void upgraded.dispose(discard);
  upgraded.terminal.endOutput();
  expect(upgraded.terminal.calls).toEqual([...CLOSED, 'drain', 'stop reader']);

  // Here the wish to discard comes before the connection, so draining never starts.
  const early = start((terminal) => {
    terminal.output.readyState = 'opening';
  });
  void early.dispose(true);
  expect(early.terminal.calls).toEqual([]);
  early.terminal.output.emit('connect');
  expect(early.terminal.calls).toEqual([...CLOSED, 'stop reader']);

  // The reverse of the first test: the code is known first, and the completion waits for the
  // reader.
  for (const { terminal, seen } of [ended, discarded, upgraded, early]) {
    terminal._agent.exitCode = 42;
    await pass(20);
    expect(seen).toEqual({});
    terminal.endReader();
    await pass(0);
    expect(seen.outcome).toBe(42);
  }
});

test('an attempt that fails leaves nothing behind, and the next one starts anew', async () => {
  const broken = new Error('broken');
  // The first two never get a connection or never see the reader end, so they fail by time and
  // have no cause. The others fail at once or after 5 ms, and the error carries what went wrong.
  const faults: [fault: (terminal: ScriptedTerminal) => void, cause?: Error][] = [
    [(terminal) => void Object.assign(terminal.output, { readyState: 'opening' })],
    [() => undefined],
    [(terminal) => void setTimeout(() => terminal.reader.emit('error', broken), 5), broken],
    [(terminal) => terminal.reader.terminate.mockRejectedValueOnce(broken), broken],
    [
      (terminal) =>
        terminal.reader.terminate.mockImplementationOnce(() => {
          throw broken;
        }),
      broken,
    ],
  ];
  for (const [fault, cause] of faults) {
    const terminal = new ScriptedTerminal();
    fault(terminal);
    const dispose = localConptyDisposer(terminal);
    const first = watch(dispose(true));
    // For the faults without a cause this stops 1 ms before the limit of 1800 ms, to show that the
    // attempt is still pending then.
    await pass(cause ? 5 : 1799);
    if (!cause) expect(first).toEqual({});
    await pass(1);
    expect(first.outcome).toEqual(['LOCAL_OPERATION_TIMEOUT', cause]);
    expect(terminal.listeners()).toEqual([]);
    expect(vi.getTimerCount()).toBe(0);

    terminal.calls.length = 0;
    terminal.output.readyState = 'open';
    const second = watch(dispose());
    // No "drain", though this call doesn't ask to discard: the wish from the failed attempt still
    // holds.
    expect(terminal.calls).toEqual([...CLOSED, 'stop reader']);
    // Zero is a real exit code and must not be taken for a missing one.
    terminal._agent.exitCode = 0;
    terminal.endReader();
    await pass(0);
    expect(second.outcome).toBe(0);
  }
});

/** Opens a terminal as a session does. */
function open(terminal = new ScriptedTerminal()) {
  const spawn = vi.fn((..._options: Parameters<ConptyLibrary['spawn']>) => terminal);
  const launch = {
    executable: 'C:\\Windows\\System32\\cmd.exe',
    args: ['/d', '/c', 'echo "a b"'],
    hostDirectory: 'C:\\',
    initialDirectory: 'C:\\',
    environment: { TERM: 'xterm-256color', PATH: 'C:\\', ComSpec: 'cmd.exe' },
    platform: 'win32' as const,
  };
  const pty = startWindowsPty({ spawn }, launch, 24, 80);
  const seen = { exits: [] as LocalTerminalExit[], errors: [] as unknown[] };
  pty.onExit((exit) => seen.exits.push(exit));
  pty.onError((error) => seen.errors.push(error));
  return { pty, terminal, seen, spawn };
}

test('a program that ends by itself is told with the code of the system, after the console has gone', async () => {
  const { pty, terminal, seen, spawn } = open();
  expect(spawn).toHaveBeenCalledWith('C:\\Windows\\System32\\cmd.exe', '/d /c echo "a b"', {
    name: 'xterm-256color',
    cols: 80,
    rows: 24,
    cwd: 'C:\\',
    env: { ComSpec: 'cmd.exe', PATH: 'C:\\', TERM: 'xterm-256color' },
    useConpty: true,
    useConptyDll: true,
  });
  // The comparison above ignores the order of keys, so the sorting needs its own check.
  expect(Object.keys(spawn.mock.calls[0]?.[2].env ?? {})).toEqual(['ComSpec', 'PATH', 'TERM']);
  pty.resize(80, 25);
  terminal._agent.exitCode = 3;
  pty.resize(80, 26);
  expect(terminal.resize).toHaveBeenCalledExactlyOnceWith(80, 25);
  terminal.closePipe();
  await pass(20);
  expect(seen.exits).toEqual([]);
  terminal.endReader();
  // A second report while the close is still under way must not lead to a second exit.
  terminal.closePipe();
  await pass(0);
  expect(seen).toEqual({ exits: [{ exitCode: 3, signal: null, outputRead: false }], errors: [] });
  expect(terminal.kill).not.toHaveBeenCalled();
});

test('a close that fails is reported and withholds the exit until one succeeds', async () => {
  const { pty, terminal, seen } = open();
  // This closes again from inside the report of the failure. The failed attempt is still marked as
  // closing then, so the call has no effect, and the list below stays at four calls.
  pty.onError(() => pty.kill(true, true));
  pty.kill(false);
  await pass(100);
  pty.kill(true, true);
  expect(terminal.calls).toEqual([...CLOSED, 'drain', 'stop reader']);
  // 100 + 1700 = 1800 ms since the first `kill`: the second one joined that attempt and didn't
  // extend its time.
  await pass(1700);
  expect(seen.errors).toEqual([expect.objectContaining({ code: 'LOCAL_OPERATION_TIMEOUT' })]);
  expect(terminal.calls).toHaveLength(4);
  terminal._agent.exitCode = 0;
  terminal.endReader();
  await pass(2000);
  expect(seen.exits).toEqual([]);
  // The reader ended earlier and sends no further event, so this attempt has to see from its state
  // that it has gone.
  pty.kill(true);
  await pass(0);
  expect(seen.exits).toHaveLength(1);
});

test('a terminal of another make is refused, and ended by the library itself', () => {
  const sample = new ScriptedTerminal();
  const changes: [part: object, member: string, value: unknown][] = [
    [sample._agent, '_useConpty', false],
    [sample._agent, '_useConptyDll', false],
    [sample._agent, '_pty', 0],
    [sample._agent._conoutSocketWorker, '_worker', undefined],
  ];
  for (const [part, member, value] of changes) {
    const original: unknown = Reflect.get(part, member);
    Reflect.set(part, member, value);
    expect(() => open(sample), member).toThrow('LOCAL_PTY_UNAVAILABLE');
    // Put back each time, so that the next round is refused for its own member alone.
    Reflect.set(part, member, original);
  }
  expect(sample.kill).toHaveBeenCalledTimes(changes.length);
  expect(sample.calls).toEqual([]);
  for (const nothing of [undefined, {}]) expect(() => localConptyDisposer(nothing)).toThrow('UNAVAILABLE');
});
