// What a person feels of a terminal on a server: keys and lines in the real window, beside OpenSSH's own client.
import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { PROMPT, startSshServer } from '../test/peers/sshd';
import { startMeasuredProgram } from './measured_program';
import { OpenSshClient } from './open_ssh';
import { compare, compareSlowest } from './report';
import { openTypedPane } from './typed_pane';

const FLOODS = 3;
const FLOOD = 'seq 1 20000000; echo e""nd';
const KEYS = 60;
const PANES = 20;
const IDLE_SECONDS = 20;
/** In milliseconds. For so long the page tidies up after panes that have opened, and the last one's cursor blinks. */
const REST_AFTER = 30_000;

const server = await startSshServer();
const program = await startMeasuredProgram();
server.trustIn(program.dataDir);
const { press, timeDrawn } = await openTypedPane(program, server);

const client = new OpenSshClient(server);
await client.untilPrompt();

await timeKeys('typed key to character', 'at most 20 ms more');

const before = pageMemory();
const floods: [ours: number[], theirs: number[]] = [[], []];
for (let round = 0; round < FLOODS; round++) {
  floods[0].push(await timeDrawn('end', () => enter(FLOOD)));
  floods[1].push(await client.time(`${FLOOD}\r`, '\nend'));
  await enter('clear');
}
compare('20 million lines', ...floods, 1.5);
await wait(5000);
const more = pageMemory() - before;
console.log(`page memory after ${FLOODS} floods: ${more.toFixed()} MiB more (goal: at most 100)`);

// Only now has the window come to rest.
const oneIdle = await idleLoad();

await enter('yes');
await press('ctrl+shift+d');
await wait(3000);
await timeKeys('the same beside a pane that floods', 'under 100 ms');
await press('ctrl+d');
await press('alt+Left');
const stopped = await timeDrawn(PROMPT.trim(), () => press('ctrl+c'));
console.log(`Ctrl+C on a flood to the prompt: ${stopped.toFixed()} ms (goal: under 1000)`);

for (let panes = 2; panes < PANES; panes++) {
  await press('ctrl+shift+t');
  await wait(1500);
}
const manyIdle = await idleLoad();
const load = (part: number) => `${(100 * part).toFixed(1)} %`;
console.log(
  `${PANES} idle panes: ${load(manyIdle)} of a processor, one: ${load(oneIdle)} (goal: at most 1 % more)`,
);

client.close();
await program.stop();
await server.stop();

async function enter(command: string): Promise<void> {
  await program.display.run('xdotool', 'type', '--delay', '1', command);
  await press('Return');
}

/** Types one character after the other; the slowest of twenty counts. */
async function timeKeys(name: string, goal: string): Promise<void> {
  const times: [ours: number[], theirs: number[]] = [[], []];
  for (let typed = 1; typed <= KEYS; typed++) {
    times[0].push(await timeDrawn(PROMPT + 'x'.repeat(typed), () => press('x')));
    times[1].push(await client.time('x', 'x'));
    await wait(50);
  }
  compareSlowest(name, ...times, goal);
  await press('ctrl+u');
  await client.time('\x03', PROMPT);
}

/** All processes of the program. They share its process group. */
function processes(): { pid: string; ticks: number }[] {
  return readdirSync('/proc').flatMap((pid) => {
    try {
      const [, stat = ''] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ');
      const fields = stat.split(' ');
      const belongs = Number(fields[2]) === program.process.pid;
      return belongs ? [{ pid, ticks: Number(fields[11]) + Number(fields[12]) }] : [];
    } catch {
      // Not a process, or one that has just ended.
      return [];
    }
  });
}

/** The part of one processor that the program takes while nothing happens. */
async function idleLoad(): Promise<number> {
  const ticks = () => processes().reduce((sum, one) => sum + one.ticks, 0);
  await wait(REST_AFTER);
  const start = ticks();
  await wait(IDLE_SECONDS * 1000);
  return (ticks() - start) / 100 / IDLE_SECONDS;
}

/** Memory of the process that draws the page, in MiB. */
function pageMemory(): number {
  const pages = processes().filter(({ pid }) =>
    readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('--type=renderer'),
  );
  const resident = pages.map(({ pid }) =>
    Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]),
  );
  return Math.max(...resident) / 1024;
}
