// From the launch to a window that answers, and to the terminal in which a new installation starts, beside the bare
// browser on an empty page.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { WebSocket } from 'ws';
import { findBrowser } from '../src/shell/browser/find_browser';
import { openDisplay } from '../test/e2e/program';
import { freePort } from '../test/peers/free_port';
import { removeFolder } from '../test/remove_folder';
import { compare } from './report';

const ROUNDS = 7;
const LOADED = "document.readyState === 'complete'";
/**
 * Asks three things in order: the document is loaded, the app has drawn something, and the
 * settings answer. The last gives a promise, so whoever evaluates this has to wait for it. While
 * an earlier part is false, the settings are not asked.
 */
const USABLE = `${LOADED} && document.querySelector('#app')?.childElementCount > 0 && window.settings.get().then(({ ok }) => ok)`;
const HAS_TERMINAL = "document.querySelector('.local-terminal-pane .xterm-rows') !== null";
const launcher = resolve(import.meta.dirname, '../bin/kv-term');

const display = await openDisplay();
const folder = mkdtempSync(join(tmpdir(), 'kv-bench-'));
const empty = createServer((_request, response) => response.end('<!doctype html><title>empty</title>'));
await once(empty.listen(0, '127.0.0.1'), 'listening');
const address = `http://localhost:${(empty.address() as AddressInfo).port}/`;

/**
 * The data folder is the same in all rounds, so what the first one has made is there for the
 * others.
 */
const program = (port: number) => [launcher, `--data-dir=${join(folder, 'data')}`, `--inspect-page=${port}`];
/**
 * The same window without the program, with a profile of its own. As root the browser would not
 * start with its sandbox, hence the last switch.
 */
const browser = (port: number) => [
  findBrowser(),
  `--app=${address}`,
  `--user-data-dir=${join(folder, 'bare')}`,
  `--remote-debugging-port=${port}`,
  '--window-size=1600,900',
  '--no-first-run',
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
];
const usable: number[] = [];
const terminal: number[] = [];
const bare: number[] = [];
// The first round only makes both profiles.
for (let round = 0; round <= ROUNDS; round++) {
  const times = [
    ...(await timeLaunch(program, USABLE, HAS_TERMINAL)),
    ...(await timeLaunch(browser, LOADED)),
  ];
  if (round === 0) continue;
  // The order of the lists is that of the times above: the two steps of the program, then the one
  // of the bare browser.
  for (const [at, list] of [usable, terminal, bare].entries()) list.push(times[at] ?? 0);
}
empty.close();
display.close();
removeFolder(folder);
compare('Launch to a usable window, beside the bare browser', usable, bare, 1.35);
compare('Launch to the first terminal, beside the bare browser', terminal, bare, 2);

/** Until each of these holds in the page, one after the other. */
async function timeLaunch(command: (port: number) => string[], ...steps: string[]): Promise<number[]> {
  // A new port for each launch, so the search for the page cannot reach a browser of an earlier
  // one.
  const port = await freePort();
  const [file = '', ...args] = command(port);
  const start = performance.now();
  // A desktop names no certificates of its own, which Node would read for 35 ms at each start.
  const env = { ...process.env, HOME: folder, DISPLAY: display.name, NODE_EXTRA_CA_CERTS: undefined };
  const started = spawn(file, args, { stdio: 'ignore', env });
  const page = await findPage(port);
  const times: number[] = [];
  // All times count from the launch, not from the step before. A window usable after 400 ms with a
  // terminal 250 ms later gives 400 and 650. A step is first asked for when the one before it
  // holds, so the numbers cannot fall.
  for (const step of steps) {
    while (!(await evaluate(page, step))) await new Promise((wait) => setTimeout(wait, 5));
    times.push(performance.now() - start);
  }
  page.close();
  // Listens before the kill, so the exit is not missed. The next launch uses the same profile and
  // must not meet a process that still holds it.
  const ended = once(started, 'exit');
  started.kill();
  await ended;
  return times;
}

async function findPage(port: number): Promise<WebSocket> {
  for (;;) {
    try {
      const pages = (await (await fetch(`http://127.0.0.1:${port}/json`)).json()) as Record<string, string>[];
      // Passes over targets that show no web page, such as a blank one at the start.
      const page = pages.find(({ url }) => url?.startsWith('http'));
      if (page?.webSocketDebuggerUrl) {
        const socket = new WebSocket(page.webSocketDebuggerUrl);
        await once(socket, 'open');
        return socket;
      }
    } catch {
      // Not open yet.
    }
    await new Promise((wait) => setTimeout(wait, 5));
  }
}

async function evaluate(page: WebSocket, expression: string): Promise<boolean> {
  // Listens before it sends. Every request has the id 1, which works because the caller waits for
  // one answer before it asks again, and the next message is taken for the answer.
  const answered = once(page, 'message');
  const params = { expression, awaitPromise: true };
  page.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }));
  const [answer] = await answered;
  // An expression that throws, perhaps because the page has not set something up yet, counts as
  // false like any other value but `true`, and is asked again.
  return JSON.parse(String(answer)).result?.result.value === true;
}
