// A terminal on this machine in the real program, beside the same shell in a pseudo-terminal that is only read.
import { execFileSync } from 'node:child_process';
import { UnixTerminal } from '../src/class/local_terminal/pty/unix_terminal';
import type { LocalTerminalEvent } from '../src/types/local_terminal';
import { startMeasuredProgram } from './measured_program';
import { compare } from './report';

/**
 * Times the program's own terminal against a bare one in three ways: the wait for the first
 * prompt, a flood of output, and a paste of 1 MB. A plain bash is first made the default profile,
 * because the sessions in the page name no profile. For the prompt and the output, each round runs
 * once in the page and once on a `UnixTerminal` in this process. The paste compares a function in
 * the page with a short Python script. Each pair of lists of milliseconds goes to `compare`.
 */
const SHELL = { executable: '/bin/bash', args: ['--norc', '--noprofile'] };
/**
 * `exit` stands on the same line, so the shell ends once `seq` is through, and that end stops the
 * clock.
 */
const OUTPUT = 'seq 1 20000000; exit\r';
const OUTPUT_ROUNDS = 3;
const PROMPT_ROUNDS = 15;
const PASTE_ROUNDS = 15;
const PASTE_BYTES = 1_000_000;
/** Written in two parts, so that the typed command itself doesn't end the measurement. */
const READ_PASTE = `stty raw -echo; echo rea""dy; head -c ${PASTE_BYTES} >/dev/null; echo do""ne`;
/** The plainest program that can paste: it writes whenever the system says that there is room. */
const PLAIN_PASTE = `
import os, pty, select, sys, time
pid, terminal = pty.fork()
if pid == 0: os.execv('/bin/bash', ['bash', '-c', sys.argv[1]])
os.set_blocking(terminal, False)
rest, seen, start = b'', b'', 0
while b'done' not in seen:
    readable, writable, _ = select.select([terminal], [terminal] if rest else [], [])
    if writable: rest = rest[os.write(terminal, rest):]
    if readable: seen += os.read(terminal, 100)
    if not start and b'ready' in seen: rest, start = b'x' * int(sys.argv[2]), time.time()
print((time.time() - start) * 1000)`;

const program = await startMeasuredProgram();
await program.run(makeShellDefault, SHELL);
compare('first prompt', ...(await alternate(PROMPT_ROUNDS, null)), 'at most 30 ms more');
compare('20 million lines of output', ...(await alternate(OUTPUT_ROUNDS, OUTPUT)), 1.3);
const pastes: [ours: number[], alone: number[]] = [[], []];
// Both sides take turns within a round, so a slow spell of the machine weighs on both.
for (let round = 0; round < PASTE_ROUNDS; round++) {
  pastes[0].push(await program.run(pasteInPage, { command: `${READ_PASTE}\r`, length: PASTE_BYTES }));
  pastes[1].push(Number(execFileSync('python3', ['-c', PLAIN_PASTE, READ_PASTE, String(PASTE_BYTES)])));
}
compare('paste of 1 MB', ...pastes, 2);
await program.stop();

async function alternate(rounds: number, command: string | null): Promise<[ours: number[], alone: number[]]> {
  const ours: number[] = [];
  const alone: number[] = [];
  for (let round = 0; round < rounds; round++) {
    ours.push(await program.run(timeInPage, command));
    alone.push(await timeAlone(command));
  }
  return [ours, alone];
}

/** From the start to the prompt, or from a command at the prompt to the shell's end. */
function timeAlone(command: string | null): Promise<number> {
  return new Promise((resolve) => {
    let start = performance.now();
    let prompted = false;
    const terminal = new UnixTerminal(
      { ...SHELL, environment: { PATH: '/usr/bin:/bin' }, directory: '/', rows: 24, cols: 80 },
      {
        onData() {
          if (prompted) return;
          prompted = true;
          if (command === null) {
            resolve(performance.now() - start);
            // Hanging up after the resolve keeps the shell's end out of the figure: if `onExit`
            // then resolves again, the promise is settled already.
            terminal.hangUp();
          } else {
            // Restarting the clock here leaves the shell's own start out of the figure for the
            // output.
            start = performance.now();
            terminal.write(command);
          }
        },
        onExit: () => resolve(performance.now() - start),
        onError: () => undefined,
      },
    );
  });
}

/** Runs in the page. */
async function makeShellDefault(shell: typeof SHELL): Promise<void> {
  const profile = {
    ...shell,
    name: 'plain',
    platform: 'linux' as const,
    shell: 'posix' as const,
    directory: null,
    environment: 'minimal' as const,
    allowlist: [],
    enabled: true,
  };
  await window.localTerminal.createProfile({ profile, setAsDefault: true });
}

/** Runs in the page, which draws nothing and acknowledges at once: the same as `timeAlone`. */
function timeInPage(command: string | null): Promise<number> {
  const { localTerminal, local_terminal_callbacks: events } = window;
  // Chosen here and handed to `start`, so that the listener knows its session before it has seen a
  // `sessionId`.
  const requestId = crypto.randomUUID();
  return new Promise((resolve) => {
    let start = performance.now();
    let prompted = false;
    events.on((event: LocalTerminalEvent) => {
      if (event.requestId !== requestId) return;
      const { sessionId, sequence } = event;
      if (event.type === 'exit') resolve(performance.now() - start);
      if (event.type !== 'data') return;
      // Comes before the check for the prompt, so that each piece of output is acknowledged and
      // not just the first.
      void localTerminal.acknowledgeOutput({ sessionId, sequence });
      if (prompted) return;
      prompted = true;
      if (command === null) {
        resolve(performance.now() - start);
        void localTerminal.disconnect({ target: { sessionId }, force: true });
      } else {
        start = performance.now();
        void localTerminal.input({ sessionId, data: command });
      }
    });
    void localTerminal.start({ requestId, profileId: null, workingDirectory: null, rows: 24, cols: 80 });
  });
}

/** Runs in the page: from the paste until the shell's program has all of it. */
function pasteInPage({ command, length }: { command: string; length: number }): Promise<number> {
  const { localTerminal, local_terminal_callbacks: events } = window;
  const requestId = crypto.randomUUID();
  /** The most that one call takes. */
  const packet = 'x'.repeat(50_000);
  return new Promise((resolve) => {
    let start = 0;
    let text = '';
    const end = events.on((event: LocalTerminalEvent) => {
      if (event.requestId !== requestId || event.type !== 'data') return;
      const { sessionId, sequence } = event;
      void localTerminal.acknowledgeOutput({ sessionId, sequence });
      // The first output counts as the prompt. `text` is empty only until that output is added
      // below, so the command is typed once.
      if (text === '') void localTerminal.input({ sessionId, data: command });
      text += event.data;
      // `ready` stays in `text` from now on, so the check of `start` is what keeps the paste from
      // being sent again.
      if (start === 0 && text.includes('ready')) {
        start = performance.now();
        // Sends whole packets: 1,000,000 / 50,000 makes 20 calls. A length that is no multiple
        // would send more than `head` reads.
        for (let sent = 0; sent < length; sent += packet.length) {
          void localTerminal.input({ sessionId, data: packet });
        }
      }
      if (!text.includes('done')) return;
      resolve(performance.now() - start);
      end();
      void localTerminal.disconnect({ target: { sessionId }, force: true });
    });
    void localTerminal.start({ requestId, profileId: null, workingDirectory: null, rows: 24, cols: 80 });
  });
}
