// Terminal sessions of the real program, beside OpenSSH's own client on the same server.
import { spawn } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { accessByKey, PROMPT, startSshServer } from '../test/peers/sshd';
import { startMeasuredProgram } from './measured_program';
import { compare } from './report';

/**
 * The same two waits are timed in the program's page and in the ssh command: from connecting to
 * the first prompt, and from sending a command to the end of its output. A function placed in the
 * page does the program's side, and later calls reach it through `window`. Memory per idle session
 * is measured before the comparisons, and those sessions stay open until the program stops.
 */
const PROMPT_ROUNDS = 15;
const OUTPUT_ROUNDS = 5;
const IDLE_SESSIONS = 50;
const OUTPUT_BYTES = 190_000_000;
/** Written in two parts, so that the typed command itself doesn't end the measurement. */
const COMMAND = 'cat output; echo e""nd\r';

const server = await startSshServer();
const line = 'The quick brown fox jumps over the lazy dog, 0123456789 times and more.\n';
// A line has 72 characters and repeat drops the fraction, so 2,638,888 lines make 189,999,936
// bytes.
writeFileSync(join(server.home, 'output'), line.repeat(OUTPUT_BYTES / line.length));
const program = await startMeasuredProgram();
server.trustIn(program.dataDir);

/** Time to the first prompt, and with a command from there to the end of its output. */
const openSshClient = (command?: string) =>
  new Promise<number>((resolve) => {
    const options = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=ERROR'];
    // `-tt` forces a terminal although stdin is a pipe, and `-F none` keeps the user's own ssh
    // settings out of the measurement.
    const args = ['-tt', '-F', 'none', '-i', server.privateKeyFile, '-p', String(server.port)];
    let start = performance.now();
    const client = spawn('ssh', [
      ...args,
      ...options.flatMap((one) => ['-o', one]),
      `${server.user}@127.0.0.1`,
    ]);
    let text = '';
    let waitsFor = PROMPT;
    client.stdout.on('data', (block: Buffer) => {
      // The end of the earlier text is kept so that a prompt split over two blocks is still found,
      // without searching all the output again. Latin-1 turns each byte into one character, so no
      // block can break one.
      text = text.slice(-PROMPT.length) + block.toString('latin1');
      if (!text.includes(waitsFor)) return;
      if (command && waitsFor === PROMPT) {
        // The clock starts again at the prompt, which leaves the login out of the output's time.
        // The line break before `end` is part of what is awaited.
        waitsFor = '\nend';
        start = performance.now();
        client.stdin.write(command);
      } else {
        resolve(performance.now() - start);
        client.kill();
      }
    });
  });

/**
 * The session with this id is still open when the promise resolves; closing it is up to the
 * caller.
 */
type Measure = (command?: string) => Promise<{ took: number; id: string }>;
/** The same in the page, which draws nothing but says what it has taken, as a terminal does. */
await program.run(
  ({ host, prompt }) => {
    const readers = new Map<string, (text: string) => void>();
    // Output can arrive before the connection's answer has told which session it belongs to.
    const early: { termId: string; message: string }[] = [];
    window.ssh_callbacks.on((event) => {
      if (event.type !== 'data') return;
      const read = readers.get(event.termId);
      if (read) read(event.message);
      else early.push(event);
    });
    const measure: Measure = (command) =>
      new Promise((resolve, reject) => {
        let start = performance.now();
        let id = '';
        let text = '';
        let waitsFor = prompt;
        let unacknowledged = 0;
        const read = (message: string) => {
          // Counts characters since the last acknowledgement. Once there are more than 262,144,
          // the whole count is reported and starts from zero; a smaller rest at the end is never
          // reported.
          unacknowledged += message.length;
          if (unacknowledged > 262_144) {
            void window.ssh.acknowledgeOutput(id, unacknowledged);
            unacknowledged = 0;
          }
          text = text.slice(-prompt.length) + message;
          if (!text.includes(waitsFor)) return;
          if (command && waitsFor === prompt) {
            waitsFor = '\nend';
            start = performance.now();
            void window.ssh.input(id, command);
          } else resolve({ took: performance.now() - start, id });
        };
        void window.ssh.connection(host).then((result) => {
          if (!result.ok) return reject(new Error(result.error));
          // The id is set before any text is read, because `read` needs it to acknowledge output
          // and to send the command.
          id = result.data;
          readers.set(id, read);
          for (const event of early.splice(0)) readers.get(event.termId)?.(event.message);
        });
      });
    Object.assign(window, { measure });
  },
  { host: accessByKey(server), prompt: PROMPT },
);
const inPage = (command?: string) =>
  program.run(async (text) => {
    const { took, id } = await (window as unknown as { measure: Measure }).measure(text);
    // Closed after the time was taken, so disconnecting doesn't count and the rounds don't add
    // open sessions.
    await window.ssh.disconnect(id);
    return took;
  }, command);

/** In MiB, of the main process. */
function memory(): number {
  const status = readFileSync(`/proc/${program.process.pid}/status`, 'utf8');
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024;
}

async function alternate(rounds: number, command?: string): Promise<[ours: number[], theirs: number[]]> {
  const ours: number[] = [];
  const theirs: number[] = [];
  for (let round = 0; round < rounds; round++) {
    // Taking turns lets a slow spell of the machine fall on both sides.
    ours.push(await inPage(command));
    theirs.push(await openSshClient(command));
  }
  return [ours, theirs];
}

// First, while the program's memory holds nothing that they could use again.
const before = memory();
await program.run(async (count) => {
  const { measure } = window as unknown as { measure: Measure };
  // All connect at once, and each is done at its first prompt. Nobody disconnects them, so all are
  // still held when memory is read: 150 MiB more would be 3.00 each.
  await Promise.all(Array.from({ length: count }, () => measure()));
}, IDLE_SESSIONS);
const each = (memory() - before) / IDLE_SESSIONS;
console.log(`${IDLE_SESSIONS} sessions idle: ${each.toFixed(2)} MiB each (goal: 3)`);

compare('first prompt', ...(await alternate(PROMPT_ROUNDS)), 1.2);
compare(`${OUTPUT_BYTES / 1e6} MB of output`, ...(await alternate(OUTPUT_ROUNDS, COMMAND)), 1.25);

await program.stop();
await server.stop();
