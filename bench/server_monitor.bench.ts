// What it costs to watch servers: this machine beside a bare client, and each server beside a look with `top`.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import ssh2 from 'ssh2';
import { runInThread } from '../src/class/server/thread/running_command';
import { SSH_MONITOR_SAMPLE_COMMAND } from '../src/class/server_monitor/counters';
import { freePort } from '../test/peers/free_port';
import { startSshServer } from '../test/peers/sshd';
import { type MeasuredProgram, startMeasuredProgram } from './measured_program';
import { compare } from './report';

const WATCHED = 10;
const WATCHING_MS = 60_000;
/** After a start the engines tidy up for a while, which is no part of watching. */
const REST_MS = 60_000;
const LOOKS = 20;
const TURNS = 5;
/** The kernel counts processor time in these. */
const TICK_MS = 10;

const port = await freePort();
const hosts = Array.from({ length: WATCHED }, (_, at) => `127.0.0.${at + 1}`);
const listen = hosts.slice(1).map((host) => `ListenAddress ${host}:${port}`);
const server = await startSshServer({ port, config: listen });
const { user, privateKey } = server;

const client = new ssh2.Client().connect({ host: server.host, port, username: user, privateKey });
await once(client, 'ready');
const run = async (command: string) =>
  (await runInThread(client, command, {}, new AbortController().signal, () => {})).stdout;
const session = Number(await run('echo $PPID'));
const ours: number[] = [];
const tops: number[] = [];
for (let turn = 0; turn < TURNS; turn++) {
  ours.push(await timeOnServer(SSH_MONITOR_SAMPLE_COMMAND));
  tops.push(await timeOnServer('top -bn1'));
}
// Each process more costs a look with `top` more, and ours nothing.
const processes = readdirSync('/proc').filter((name) => Number(name)).length;
compare(`${LOOKS} looks at a server of ${processes} processes, beside top`, ours, tops, 'less than 1');
client.end();

// All at the same time, so that whatever else the machine does weighs on each of them.
const idle = await startMeasuredProgram();
const watching = await startWatching();
const bare = spawn(process.execPath, ['-e', bareClient()], { stdio: 'ignore' });
await wait(REST_MS);
const before = await timesSoFar();
await wait(WATCHING_MS);
const after = await timesSoFar();
const [unwatched = 0, watched = 0, byBare = 0] = after.map((time, at) => time - (before[at] ?? 0));
const cost = watched - unwatched;
const share = `${((cost / WATCHING_MS) * 100).toFixed(2)} % of a processor`;
console.log(`${WATCHED} watched servers: ${share} more than none (goal: 1)`);
compare('The same, beside a bare client', [cost], [byBare], 4.3);

bare.kill();
await idle.stop();
await watching.stop();
await server.stop();

/** The program with all servers open, and the last one's figures on screen. */
async function startWatching(): Promise<MeasuredProgram> {
  const program = await startMeasuredProgram();
  for (const host of hosts) {
    const known = server.hostKeys.map((key) => `[${host}]:${port} ${key}\n`);
    appendFileSync(join(program.dataDir, 'known_hosts'), known.join(''));
  }
  await program.run(
    async ({ hosts, ...login }) => {
      await window.settings.set('app.terminal.rightMenu.autoExpand.enabled', 1);
      await window.settings.setExplorerPosition('hidden');
      const common = { ...login, auType: 1, osType: 0, proxyType: 0 };
      for (const host of hosts) await window.terminal.add({ ...common, host, name: host });
      const have = async (count: number, selector: string) => {
        const found = () => document.querySelectorAll(selector);
        while (found().length < count) await new Promise((next) => setTimeout(next, 100));
        return found();
      };
      for (const [at, item] of (await have(hosts.length, '[role="treeitem"]')).entries()) {
        item.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
        await have(at + 1, '.server-monitor-panel');
      }
    },
    { hosts, port, user, privateKey },
  );
  return program;
}

/** Processor time of the session and of whatever it has run, in milliseconds. */
async function timeOnServer(command: string): Promise<number> {
  const before = timesOf(session);
  for (let at = 0; at < LOOKS; at++) await run(command);
  return timesOf(session) - before;
}

/**
 * Processor times of the program without servers, of the one that watches them, and of the bare client, in
 * milliseconds.
 */
async function timesSoFar(): Promise<number[]> {
  return [await timeOf(idle), await timeOf(watching), timesOf(bare.pid ?? 0)];
}

/** Processor time of main process and page. A cursor that blinks would take more than all the rest. */
async function timeOf(program: MeasuredProgram): Promise<number> {
  await program.run(() => (document.activeElement as HTMLElement | null)?.blur(), undefined);
  const main = program.process.pid ?? 0;
  const pages = readdirSync('/proc').filter((pid) => isPage(pid, main));
  return timesOf(main) + pages.reduce((sum, pid) => sum + timesOf(Number(pid)), 0);
}

/** The browser's processes share the group of the program. */
function isPage(pid: string, main: number): boolean {
  try {
    const isOurs = statOf(Number(pid))[2] === String(main);
    return isOurs && readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('--type=renderer');
  } catch {
    // Not a process, or one that has just ended.
    return false;
  }
}

function timesOf(pid: number): number {
  const times = statOf(pid).slice(11, 15).map(Number);
  return times.reduce((sum, ticks) => sum + ticks, 0) * TICK_MS;
}

function statOf(pid: number): string[] {
  return readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)?.split(' ') ?? [];
}

/** Looks as often as the program at most does, and does nothing with the answers. */
function bareClient(): string {
  const login = JSON.stringify({ port, username: user, privateKey });
  return `
    const { Client } = require('ssh2');
    for (const host of ${JSON.stringify(hosts)}) {
      const client = new Client().connect({ host, ...${login} });
      const look = () => client.exec(${JSON.stringify(SSH_MONITOR_SAMPLE_COMMAND)}, (_, channel) => {
        channel.resume().stderr.resume();
      });
      client.on('ready', () => setInterval(look, 10000));
    }`;
}
