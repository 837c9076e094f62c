// What it costs to watch servers: this machine beside a bare client, and each server beside a look with `top`.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import ssh2 from 'ssh2';
import { SSH_MONITOR_SAMPLE_COMMAND } from '../src/class/server_monitor/counters';
import { runCommand } from '../src/class/ssh/command';
import { freePort } from '../test/peers/free_port';
import { startSshServer } from '../test/peers/sshd';
import { startMeasuredProgram } from './measured_program';
import { compare } from './report';

const WATCHED = 10;
const WATCHING_MS = 30_000;
const LOOKS = 50;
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
  (await runCommand(client, command, 1024 * 1024, new AbortController().signal)).stdout;
const session = Number(await run('echo $PPID'));
const look = await timeOnServer(SSH_MONITOR_SAMPLE_COMMAND);
compare(`${LOOKS} looks at a server, beside top`, [look], [await timeOnServer('top -bn1')], 'less than 1');
client.end();

const bare = spawn(process.execPath, ['-e', bareClient()], { stdio: 'ignore' });
const theirs = await timeHere(() => timesOf(bare.pid ?? 0));
bare.kill();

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
  },
  { hosts, port, user, privateKey },
);
const idle = await timeProgram();
await program.run(async () => {
  for (const item of document.querySelectorAll('[role="treeitem"]')) {
    item.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
    await new Promise((next) => setTimeout(next, 1000));
  }
}, undefined);
const looks = () => server.log().split('Starting session: command').length;
const before = looks();
const ours = (await timeProgram()) - idle;
const share = `${((ours / WATCHING_MS) * 100).toFixed(2)} % of a processor`;
console.log(`${looks() - before} looks at ${WATCHED} servers: ${share} more than none (goal: 1)`);
compare('The same, beside a bare client', [ours], [theirs], 4.3);

await program.stop();
await server.stop();

/** Processor time of the session and of whatever it has run, in milliseconds. */
async function timeOnServer(command: string): Promise<number> {
  const before = timesOf(session);
  for (let at = 0; at < LOOKS; at++) await run(command);
  return timesOf(session) - before;
}

/** Of main process and page. A cursor that blinks would take more than all the rest. */
async function timeProgram(): Promise<number> {
  await program.run(() => (document.activeElement as HTMLElement | null)?.blur(), undefined);
  return timeHere(() => {
    const main = program.process.pid ?? 0;
    const pages = readdirSync('/proc').filter((pid) => isPage(pid, main));
    return timesOf(main) + pages.reduce((sum, pid) => sum + timesOf(Number(pid)), 0);
  });
}

async function timeHere(read: () => number): Promise<number> {
  // Whatever has just been started comes to rest.
  await wait(5000);
  const before = read();
  await wait(WATCHING_MS);
  return read() - before;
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

/** Looks as often as the program does, and does nothing with the answers. */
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
