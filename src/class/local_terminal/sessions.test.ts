/*
 * Runs the list of terminals against scripted shells and a clock moved by hand, so that order,
 * time limits and flow control can be checked without real processes. The set-up builds the list
 * with replaceable dependencies and collects the emitted events, which are compared as short
 * strings. A test plays the shell's side through the scripted terminal and the page's side through
 * the list's methods, then checks both the events and the calls that reached the terminal. Where
 * an effect comes through promises, the test must let them settle or move the clock before it
 * looks.
 */
import { expect, test, vi } from 'vitest';
import { LocalError } from '../../local/local_error';
import type { StoredLocalProfile } from '../../types/local_profile';
import type { LocalTerminalEvent } from '../../types/local_terminal';
import type { TerminalClock } from './clock';
import type { LocalTerminalExit, LocalTerminalPty } from './pty/types';
import { LocalTerminalSessions, type SessionsDependencies } from './sessions';

/** Time that passes only when a test says so. */
class ManualClock implements TerminalClock {
  /**
   * Not zero, because a session notes 0 as the time of the last typing. At time 0 a busy check
   * would wait 150 ms for a command that nobody typed.
   */
  private time = 1000;
  readonly timers = new Map<() => void, number>();

  now = () => this.time;

  schedule = (callback: () => void, milliseconds: number) => {
    // The wrapper gives each call its own key. If the callback itself were the key, scheduling it
    // twice would leave one timer, and cancelling one would remove both.
    const run = () => callback();
    this.timers.set(run, this.time + milliseconds);
    return () => void this.timers.delete(run);
  };

  /**
   * Runs the timers that fall due, earliest first. The list is read again after every callback, so
   * a timer that was set or cancelled on the way is respected: a poll that sets itself anew each
   * second runs three times within pass(3000).
   */
  async pass(milliseconds: number): Promise<void> {
    const end = this.time + milliseconds;
    for (;;) {
      const [next] = [...this.timers].filter(([, at]) => at <= end).sort(([, a], [, b]) => a - b);
      if (!next) break;
      // The callback sees the time at which it was due, not the end of the whole span, so delays
      // that it sets count from there.
      this.time = Math.max(this.time, next[1]);
      this.timers.delete(next[0]);
      next[0]();
      await settle();
    }
    this.time = end;
  }
}

/** Lets all promises go on that can. */
const settle = () => new Promise((done) => setImmediate(done));

/** A terminal that does what a test tells it. */
class ScriptedPty implements LocalTerminalPty {
  readonly calls: string[] = [];
  /** Runs during a kill, before that returns. */
  onKill = (_force: boolean) => {};
  readonly listeners = {
    data: new Set<(text: string) => void>(),
    exit: new Set<(e: LocalTerminalExit) => void>(),
    error: new Set<(e: unknown) => void>(),
  };
  readCwd = vi.fn(async (): Promise<string | null> => null);
  /**
   * A folder that reads as null stands for a busy shell. Sessions ask this only after a folder has
   * become known, so a fresh terminal isn't busy despite the null above.
   */
  isIdle = async () => (await this.readCwd()) !== null;
  onData = (listener: (text: string) => void) => subscribe(this.listeners.data, listener);
  onExit = (listener: (exit: LocalTerminalExit) => void) => subscribe(this.listeners.exit, listener);
  onError = (listener: (error: unknown) => void) => subscribe(this.listeners.error, listener);
  write = (text: string) => void this.calls.push(`write ${text}`);
  resize = (cols: number, rows: number) => void this.calls.push(`resize ${cols}x${rows}`);
  pause = () => void this.calls.push('pause');
  resume = () => void this.calls.push('resume');
  /**
   * The call is noted before the hook runs. The hook may print or exit at once, which imitates a
   * terminal that reports its end before kill returns.
   */
  kill(force: boolean, discard = false): void {
    this.calls.push(`kill${force ? ' forced' : ''}${discard ? ' discarding' : ''}`);
    this.onKill(force);
  }
  print(text: string): void {
    // Goes over a copy, since a listener may end the session, which disposes of listeners while
    // the loop still runs.
    for (const listener of [...this.listeners.data]) listener(text);
  }
  /**
   * By default the output counts as not read to the end, so an exit during a pause is reported as
   * lost output.
   */
  exit(exitCode = 0, outputRead = false): void {
    for (const listener of [...this.listeners.exit]) listener({ exitCode, signal: null, outputRead });
  }
  break(): void {
    for (const listener of [...this.listeners.error]) listener(new Error('broken'));
  }
}

function subscribe<T>(listeners: Set<T>, listener: T) {
  listeners.add(listener);
  return { dispose: () => void listeners.delete(listener) };
}

const OWNER = { webContentsId: 1, rendererGenerationId: 'a' };
/**
 * Holds only some of the profile's fields, hence the cast. Without a distribution, the session's
 * snapshot shows null.
 */
const PROFILE = { id: 'p', shell: 'posix', executable: '/bin/sh' } as StoredLocalProfile;

/** The list of terminals, with scripted ones, and with all events that the page would be sent. */
function setUp(change: Partial<SessionsDependencies> = {}) {
  const clock = new ManualClock();
  const ptys: ScriptedPty[] = [];
  const events: LocalTerminalEvent[] = [];
  const pages = new Map<string, AbortController>();
  /** Lets the page document go. */
  const leave = () => pages.get(OWNER.rendererGenerationId)?.abort(new LocalError('LOCAL_CALLER_FORBIDDEN'));
  // Shared by the leases of all terminals in one set-up, so its call count is the sum over them.
  const release = vi.fn();
  /** Terminals that the page hasn't shown in a pane yet. */
  const newborn = new Set<string>();
  const dependencies: SessionsDependencies = {
    clock,
    profiles: { captureForSession: async () => ({ deviceId: 'd', profile: PROFILE, release }) },
    prepare: async () => ({
      executable: '/usr/bin/sh',
      args: [],
      hostDirectory: '/home',
      initialDirectory: '/home',
      environment: { HOME: '/home' },
      platform: 'linux',
    }),
    spawn: async () => {
      ptys.push(new ScriptedPty());
      return ptys.at(-1) as ScriptedPty;
    },
    // The same page document gets the same signal again. Once that is aborted, the check throws
    // its reason, so a document that has gone can't come back under its old id.
    callerSignal({ rendererGenerationId }) {
      const page = pages.get(rendererGenerationId) ?? new AbortController();
      page.signal.throwIfAborted();
      pages.set(rendererGenerationId, page);
      return page.signal;
    },
    wasShown: (id) => !newborn.has(id),
    emit: (event) => void events.push(event),
    ...change,
  };
  const sessions = new LocalTerminalSessions(dependencies);
  // Every call makes a new id. To repeat a request, a test must keep the object and pass it again.
  const request = (fields = {}) => ({
    requestId: crypto.randomUUID(),
    profileId: null,
    workingDirectory: null,
    rows: 24,
    cols: 80,
    ...fields,
  });
  return {
    sessions,
    clock,
    ptys,
    events,
    leave,
    newborn,
    release,
    request,
    /** Opens a terminal, and waits until its shell runs. */
    async open() {
      const { sessionId } = await sessions.start(OWNER, request());
      await settle();
      const pty = ptys.at(-1) as ScriptedPty;
      // Forgets the first resize and the events 'opening' and 'running'. The session's counter
      // goes on, though: the first output after this has the sequence 3.
      pty.calls.length = 0;
      events.length = 0;
      const acknowledge = (sequence: number) => sessions.acknowledgeOutput(OWNER, { sessionId, sequence });
      const close = (force = false, discardOutput = false) =>
        sessions.disconnect(OWNER, { target: { sessionId }, force, discardOutput });
      return { sessionId, pty, acknowledge, close };
    },
    /** The events in short: the type of each, and its most telling value. */
    told: () =>
      events.map((event) => {
        if (event.type === 'data') return event.data;
        if (event.type === 'replay') return `replay ${event.data}`;
        if (event.type === 'error') return event.code;
        if (event.type === 'cwd') return `cwd ${event.cwd}`;
        if (event.type === 'status') return event.state;
        // Only the exit event is left here. It reads for example 'stopped', or 'stopped
        // incomplete' if output was lost or discarded.
        return `${event.state}${event.outputComplete ? '' : ' incomplete'}`;
      }),
  };
}

const code = (code: string) => expect.objectContaining({ code });
const KIB = 1024;

test('a start tells its states in order, and the same request gives the same terminal', async () => {
  const { sessions, request, ptys, told, events } = setUp();
  const first = request();
  // Both starts are made before either is answered, so the second must join the first instead of
  // starting another shell.
  const [one, two] = await Promise.all([sessions.start(OWNER, first), sessions.start(OWNER, first)]);
  expect(two).toEqual(one);
  expect(one).toMatchObject({ state: 'opening', sequence: 0, cwd: null, homeDirectory: '/home' });
  await settle();
  expect(told()).toEqual(['opening', 'running']);
  expect(events.map(({ sequence }) => sequence)).toEqual([1, 2]);
  ptys[0]?.exit(3);
  // A repeated request gets its first answer, still 'opening', even after the shell has ended. The
  // list below shows the present state.
  expect(await sessions.start(OWNER, first)).toEqual(one);
  expect(ptys).toHaveLength(1);
  expect(() => sessions.start(OWNER, { ...first, cols: 99 })).toThrow('LOCAL_REQUEST_CONFLICT');
  expect(sessions.listSessions(OWNER)).toMatchObject([{ state: 'exited', sessionId: one.sessionId }]);
});

test.each([
  ['an extra field', { command: 'rm' }],
  ['no rows', { rows: 0 }],
  ['half a column', { cols: 1.5 }],
  ['an empty folder', { workingDirectory: '' }],
  ['no UUID', { requestId: '1' }],
])('a start with %s is refused', (_, fields) => {
  const { sessions, request } = setUp();
  expect(() => sessions.start(OWNER, request(fields))).toThrow('LOCAL_REQUEST_INVALID');
});

// The output makes four packets of 64 KiB with the sequences 3 to 6, and reaching 256 KiB exactly
// is enough to pause. After the third is acknowledged, 64 KiB are pending, which isn't yet below
// the lower mark. Only the fourth resumes the shell. Acknowledging an older packet again is
// harmless.
test('the shell rests while the page is behind', async () => {
  const { open, events } = setUp();
  const { pty, acknowledge } = await open();
  pty.print('x'.repeat(256 * KIB));
  expect(events.map((event) => event.type === 'data' && event.data.length)).toEqual(Array(4).fill(64 * KIB));
  expect(pty.calls).toEqual(['pause']);
  const [, , third = 0, fourth = 0] = events.map(({ sequence }) => sequence);
  acknowledge(third);
  expect(pty.calls).toEqual(['pause']);
  acknowledge(fourth);
  expect(pty.calls).toEqual(['pause', 'resume']);
  acknowledge(third);
  // Event 2 is a status and no output, and the other one was never sent.
  for (const sequence of [2, fourth + 1])
    expect(() => acknowledge(sequence)).toThrow('LOCAL_REQUEST_INVALID');
});

test('no character is ever cut in two', async () => {
  const { open, told } = setUp();
  const { pty } = await open();
  // One round is 3 + 4 + 5 = 12 bytes, 120,000 in all, so it needs more than one packet. A plain
  // cut at 65,536 bytes would come 4 bytes into a round, inside the emoji.
  const text = '中😀\x1b[31m'.repeat(10_000);
  pty.print(text);
  expect(told().join('')).toBe(text);
  for (const piece of told()) {
    expect(Buffer.byteLength(piece)).toBeLessThanOrEqual(64 * KIB);
    // Where isWellFormed doesn't exist, a round trip through UTF-8 tells the same: half of a
    // surrogate pair would come back as a replacement character.
    expect(piece.isWellFormed?.() ?? Buffer.from(piece).toString() === piece).toBe(true);
  }
});

test('a page that draws nothing for hours holds the shell back, and ends nothing', async () => {
  const { open, clock, told } = setUp();
  const { pty, acknowledge } = await open();
  pty.print('one');
  await clock.pass(3600_000);
  pty.print('x'.repeat(256 * KIB));
  await clock.pass(3600_000);
  expect(pty.calls).toEqual(['pause']);
  expect(told()).toHaveLength(5);
  // The word 'one' has the sequence 3 and the four packets have 4 to 7, so this acknowledges
  // everything.
  acknowledge(7);
  expect(pty.calls).toEqual(['pause', 'resume']);
});

test('a flood that cannot be held back ends the terminal', async () => {
  const { open, told } = setUp();
  const { pty } = await open();
  pty.onKill = () => pty.exit();
  // This reaches the hard limit in one piece. The size is checked before anything is sent, so none
  // of the text is published.
  pty.print('x'.repeat(1024 * KIB));
  expect(told()).toEqual(['LOCAL_OUTPUT_OVERFLOW', 'error incomplete']);
});

test.each([
  [false, ['LOCAL_OUTPUT_OVERFLOW', 'error incomplete']],
  [true, ['exited']],
])(
  'a shell that ends while it rests, its terminal read to the end: %s, tells %j',
  async (outputRead, end) => {
    const { open, events, told } = setUp();
    const { pty } = await open();
    pty.print('x'.repeat(256 * KIB));
    events.length = 0;
    pty.exit(0, outputRead);
    expect(told()).toEqual(end);
  },
);

test('a close publishes the last words ahead of the one exit', async () => {
  const { open, told, sessions } = setUp();
  const { pty, close, sessionId } = await open();
  // The exit disposes of the listeners, so 'bye' still gets through and 'late' reaches nobody.
  pty.onKill = () => {
    pty.print('bye');
    pty.exit();
    pty.print('late');
  };
  await Promise.all([close(), close(), close(true)]);
  expect(told()).toEqual(['bye', 'stopped']);
  expect(() => sessions.input(OWNER, { sessionId, data: 'a' })).toThrow('LOCAL_SESSION_EXITED');
});

test('closes share one wait, and ask for more only when more is wanted', async () => {
  const { open, clock, told, release } = setUp();
  const { pty, close } = await open();
  // The first close resumes and kills, and the second only joins its wait. The third newly asks to
  // discard, which needs another kill; the fourth adds nothing.
  const closes = [close(), close(), close(false, true), close(false, true)];
  expect(pty.calls).toEqual(['resume', 'kill', 'kill discarding']);
  expect(clock.timers.size).toBe(1);
  pty.print('unwanted');
  // Attached before the time passes, so that the rejections have a handler when they come.
  const results = Promise.allSettled(closes);
  await clock.pass(2000);
  expect((await results).map(({ status }) => status)).toEqual(Array(4).fill('rejected'));
  expect(told()).toEqual(['LOCAL_OPERATION_TIMEOUT']);
  // The process hasn't confirmed its exit, so the profile must stay leased and the terminal can be
  // closed again.
  expect(release).not.toHaveBeenCalled();

  pty.onKill = () => pty.exit();
  await close(true);
  // This close didn't ask to discard, but an earlier one did, and that can't be taken back.
  expect(pty.calls.at(-1)).toBe('kill forced discarding');
  expect(told().slice(1)).toEqual(['stopped incomplete']);
  expect(release).toHaveBeenCalledTimes(1);
});

test('a failure of the terminal is told once, and its last words still come', async () => {
  const { open, told } = setUp();
  const { pty } = await open();
  pty.onKill = () => {
    pty.print('bye');
    pty.exit(1);
  };
  // The kill that follows the first failure ends the terminal at once, so the second failure finds
  // no listener.
  pty.break();
  pty.break();
  expect(told()).toEqual(['LOCAL_PTY_START_FAILED', 'bye', 'error']);
});

test('a terminal that comes after its start was called off is ended unheard', async () => {
  const late = new ScriptedPty();
  let deliver = (_: LocalTerminalPty) => {};
  const spawn = () => new Promise<LocalTerminalPty>((resolve) => (deliver = resolve));
  const { sessions, request, told, clock } = setUp({ spawn });
  await sessions.start(OWNER, request());
  // No process exists yet at the deadline, so the session ends immediately, without waiting for an
  // exit.
  await clock.pass(10_000);
  expect(told()).toEqual(['opening', 'LOCAL_OPERATION_TIMEOUT', 'error']);
  deliver(late);
  await settle();
  // No resize comes before the kill: the session had ended, so the late terminal never counts as
  // running.
  expect(late.calls).toEqual(['kill forced']);
  late.exit();
  expect(late.listeners.exit.size).toBe(0);
  expect(told()).toHaveLength(3);
});

test('a start that hangs fails at its deadline, a cancelled one at once, and neither starts anything', async () => {
  let aborted = 0;
  const prepare: SessionsDependencies['prepare'] = (_profile, _folder, signal) => {
    signal.addEventListener('abort', () => (aborted += 1));
    return new Promise(() => undefined);
  };
  const { sessions, request, clock, release, ptys } = setUp({ prepare });
  const slow = sessions.start(OWNER, request());
  const cancelled = request();
  const second = sessions.start(OWNER, cancelled);
  // Lets both starts get as far as the hanging preparation, whose listeners must be in place to
  // count the aborts.
  await settle();
  await sessions.disconnect(OWNER, { target: { requestId: cancelled.requestId }, force: true });
  await expect(second).rejects.toEqual(code('LOCAL_OPERATION_CANCELED'));
  const failed = expect(slow).rejects.toEqual(code('LOCAL_OPERATION_TIMEOUT'));
  await clock.pass(10_000);
  await failed;
  expect([release.mock.calls.length, aborted, ptys.length, clock.timers.size]).toEqual([2, 2, 0, 0]);

  // A request may be canceled before it arrives.
  const later = request();
  await sessions.disconnect(OWNER, { target: { requestId: later.requestId }, force: false });
  expect(() => sessions.start(OWNER, later)).toThrow('LOCAL_OPERATION_CANCELED');
});

test('a document that goes leaves its terminals running, and the next one shows them as they stand', async () => {
  const { open, sessions, told, leave, events, newborn } = setUp();
  const [one, two, last] = [await open(), await open(), await open()];
  // A terminal that no pane has shown yet is ended when the page goes, while the other two live
  // on.
  newborn.add(last.sessionId);
  const next = { ...OWNER, rendererGenerationId: 'b' };
  one.pty.print('x'.repeat(256 * KIB));
  expect(one.pty.calls).toEqual(['pause']);
  events.length = 0;
  leave();
  sessions.leave(OWNER);
  expect(one.pty.calls).toEqual(['pause', 'resume']);
  expect(last.pty.calls).toEqual(['resume', 'kill discarding']);
  // This makes 2.5 MiB, far above the hard limit of 1 MiB. Without a page, output isn't counted as
  // pending, so the shell is neither paused nor ended.
  for (let count = 0; count < 40; count++) two.pty.print('y'.repeat(64 * KIB));
  two.pty.print('last');
  one.pty.exit(3);
  expect(told()).toEqual([]);

  expect(sessions.resume(next, two.sessionId)).toMatchObject({ state: 'running' });
  sessions.input(next, { sessionId: two.sessionId, data: 'a' });
  two.pty.print('more');
  expect(told()).toEqual([expect.stringMatching(/^replay .*ylast$/), 'running', 'more']);
  events.length = 0;
  sessions.resume(next, one.sessionId);
  // The newest event of each kind is told again after the replay. The status stays 'running'
  // because the end is a kind of its own and follows it.
  expect(told()).toEqual([expect.stringMatching(/^replay x+$/), 'running', 'exited']);
});

test('the end of the program ends all terminals, and answers nobody any more', async () => {
  const { open, sessions, events, release, clock, leave } = setUp();
  const { pty } = await open();
  leave();
  sessions.leave(OWNER);
  // The scripted shell ignores the kill, so the first shutdown runs into its time limit. The
  // second one tries again and succeeds.
  const failed = expect(sessions.shutdown()).rejects.toEqual(code('LOCAL_OPERATION_TIMEOUT'));
  await clock.pass(2000);
  await failed;
  expect(release).not.toHaveBeenCalled();
  pty.onKill = () => pty.exit();
  await sessions.shutdown();
  expect(events).toEqual([]);
  expect(release).toHaveBeenCalledTimes(1);
  const next = { ...OWNER, rendererGenerationId: 'b' };
  expect(() => sessions.listSessions(next)).toThrow('LOCAL_CALLER_FORBIDDEN');
});

test('the folder is read a second after something was typed or printed, and a hanging read makes it unknown', async () => {
  const { open, sessions, clock, told } = setUp();
  const { pty, close, sessionId } = await open();
  const { readCwd } = pty;
  const input = (data: string) => sessions.input(OWNER, { sessionId, data });
  readCwd.mockResolvedValue('/a');
  input('cd /a\r');
  await clock.pass(3000);
  expect(told()).toEqual(['cwd /a']);
  const atRest = readCwd.mock.calls.length;
  await clock.pass(60_000);
  // With nothing typed or printed, the reads stop: a minute passes without one.
  expect(readCwd.mock.calls.length).toBe(atRest);

  let answer = (_: string | null) => {};
  // Only the next read hangs; later ones answer '/a' again. While it hangs no other read is begun,
  // so the count grows by one in 12 seconds.
  readCwd.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const before = readCwd.mock.calls.length;
  input('ls\r');
  await clock.pass(12_000);
  expect(told().slice(1)).toEqual(['cwd null']);
  expect(readCwd.mock.calls.length).toBe(before + 1);
  answer('/late');
  await settle();
  await clock.pass(1000);
  // The answer that came too late is dropped: '/late' is never told, and the next read gives the
  // folder.
  expect(told().slice(2)).toEqual(['cwd /a']);

  pty.onKill = () => pty.exit();
  await close();
  expect(told().slice(3)).toEqual(['cwd null', 'stopped']);
  expect(clock.timers.size).toBe(0);
});

test.each([
  ['LOCAL_REQUEST_CONFLICT', ({ input }) => input('ls')],
  ['LOCAL_SESSION_NOT_READY', ({ close }) => void close().catch(() => undefined)],
  ['LOCAL_SESSION_EXITED', ({ pty }) => pty.exit()],
  ['LOCAL_OPERATION_TIMEOUT', ({ clock }) => clock.pass(5000)],
] satisfies [string, (terminal: Changing) => unknown][])(
  'a change of folder that is overtaken fails with %s and types nothing',
  async (expected, overtake) => {
    let deliver = (_: string) => {};
    const prepareDirectory = () => new Promise<string>((resolve) => (deliver = resolve));
    const { open, sessions, clock } = setUp({ prepareDirectory });
    const { pty, close, sessionId } = await open();
    const change = () => sessions.changeDirectory(OWNER, { sessionId, path: '/a' });
    const outcome = expect(change()).rejects.toEqual(code(expected));
    // A second change is refused while the first is under way, and leaves the first one running.
    await expect(change()).rejects.toEqual(code('LOCAL_REQUEST_CONFLICT'));
    const input = (data: string) => sessions.input(OWNER, { sessionId, data });
    await overtake({ input, close, pty, clock });
    await outcome;
    // The command is ready only now, after the change has failed, and must not reach the shell.
    // Other input may have been written, so the check looks for this command alone.
    deliver('cd /a\r');
    await settle();
    expect(pty.calls).not.toContain('write cd /a\r');
  },
);

/**
 * What a case may use to overtake the change: the page's input and close, the shell itself, or the
 * time.
 */
interface Changing {
  input(data: string): void;
  close(): Promise<void>;
  pty: ScriptedPty;
  clock: ManualClock;
}
