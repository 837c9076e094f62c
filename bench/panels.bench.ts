// A panel's web console beside the bare browser, and what it costs to watch ten panels.
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { findBrowser } from '../src/shell/browser/find_browser';
import { label } from '../test/e2e/label';
import { startPanel, type TestPanel } from '../test/peers/panel';
import { removeFolder } from '../test/remove_folder';
import { startMeasuredProgram } from './measured_program';
import { compare } from './report';

/**
 * Measures two things: how fast a page of 200 scripts loads in the program's panel window and in a
 * bare browser, and how much processor time it takes to watch ten panels. The page reports each
 * load to its panel under `/took/` and reloads itself, and `readTimes` collects those reports from
 * the panel's list of visits. The second part takes the main process's processor time before and
 * during the watching, and then that of a small script that sends requests to the same panels.
 */
const FILES = 200;
const ROUNDS = 10;
const WATCHED = 10;
const WATCHING_MS = 30_000;
/** The processor's time is counted in hundredths of a second. */
const TICK_MS = 10;

/** Tells its panel how long it took, and loads again. */
const PAGE = `<!doctype html>${Array.from({ length: FILES }, (_, number) => `<script src="/script/${number}"></script>`).join('')}
<script>addEventListener('load', async () => {
  await fetch('/took/' + performance.now());
  setTimeout(() => location.reload(), 100);
});</script>`;

const program = await startMeasuredProgram();
// Nobody vouches for the certificates of these panels, so the program asks about each.
await program.run((trust) => {
  // Goes on in the page after this call has returned, so it also answers for the ten panels
  // further down.
  setInterval(() => {
    for (const button of document.querySelectorAll<HTMLElement>('[role=dialog] button'))
      if (button.textContent?.trim() === trust) button.click();
  }, 200);
}, label('trust.unknown.trust'));

for (const secure of [false, true]) {
  const panel = await startPanel({ secure, page: PAGE });
  const id = String(secure);
  await program.run(
    ({ id, key }) => window.panel.add({ title: id, secretKey: key, groupId: '', proxyId: '' }, id),
    {
      id,
      key: panel.key,
    },
  );
  const key = await program.run(async (id) => {
    const opened = await window.panel.open(id, { x: 60, y: 40, width: 1500, height: 800 });
    return opened.ok ? opened.data.key : '';
  }, id);
  const ours = await readTimes(panel);
  // The window has to go before the browser starts: both report to the same panel, and its loads
  // would be counted as the browser's.
  await program.run((key) => window.panelWindow.destroy(key), key);
  const bare = await timeBareBrowser(panel);
  await panel.close();
  compare(
    `A page of ${FILES} files over ${secure ? 'HTTPS' : 'HTTP'}, beside the bare browser`,
    ours,
    bare,
    1.3,
  );
}

const panels = await Promise.all(Array.from({ length: WATCHED }, () => startPanel({ secure: true })));
await program.run(
  (keys) =>
    Promise.all(
      keys.map((key, at) =>
        window.panel.add({ title: 'x', secretKey: key, groupId: '', proxyId: '' }, `watched${at}`),
      ),
    ),
  panels.map(({ key }) => key),
);
const pid = program.process.pid ?? 0;
const idle = await processorTime(pid);
await program.run(
  (ids) => window.panel.startSyncLoads(ids),
  panels.map((_, at) => `watched${at}`),
);
const watching = await processorTime(pid);
const client = spawn(process.execPath, ['-e', bareClient(panels.map(({ url }) => url))], { stdio: 'ignore' });
// Leaves the start of Node out of the client's figure.
await wait(1000);
const asking = await processorTime(client.pid ?? 0);
client.kill();
// The goal is 3 % of a processor: 0.03 * 30,000 gives 900 ms.
compare(
  `Watching ${WATCHED} panels for ${WATCHING_MS / 1000} s, beside a bare client`,
  [watching - idle],
  [asking],
  `${0.03 * WATCHING_MS} ms`,
);
await program.stop();
await Promise.all(panels.map((panel) => panel.close()));

async function readTimes({ visited }: TestPanel): Promise<number[]> {
  // Skips the visits from before, such as those of the program's own window when the bare browser
  // is timed.
  const from = visited.length;
  for (;;) {
    // Eleven reports are needed for ten times, as the first is dropped; `/took/812.5` becomes
    // 812.5.
    const times = visited.slice(from).filter((path) => path.startsWith('/took/'));
    // The first one also opens the connections.
    if (times.length > ROUNDS) return times.slice(1).map((path) => Number(path.slice('/took/'.length)));
    await wait(50);
  }
}

async function timeBareBrowser(panel: TestPanel): Promise<number[]> {
  // A folder of its own gives the browser an empty cache and keeps it apart from one that runs
  // already.
  const profile = mkdtempSync(join(tmpdir(), 'kv-bench-'));
  const browser = spawn(
    findBrowser(),
    [
      `--app=${panel.url}${panel.enter()}`,
      `--user-data-dir=${profile}`,
      '--ignore-certificate-errors',
      '--no-first-run',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ],
    { stdio: 'ignore', env: { ...process.env, DISPLAY: program.display.name } },
  );
  const times = await readTimes(panel);
  browser.kill();
  // `kill` only sends a signal, and the browser may still write to its folder for a moment.
  await wait(1000);
  removeFolder(profile);
  return times;
}

/** What a process takes of a processor in the time given, in milliseconds. */
async function processorTime(pid: number): Promise<number> {
  const read = () => {
    // The process name may hold spaces, so the fields are counted from behind its bracket. Index 0
    // is then the state, and 11 and 12 are user and system time: 150 and 50 ticks give 2000 ms.
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? [];
    return (Number(fields[11]) + Number(fields[12])) * TICK_MS;
  };
  const before = read();
  await wait(WATCHING_MS);
  return read() - before;
}

/** Asks as often as the program does, and does nothing with the answers. */
function bareClient(urls: string[]): string {
  // `agent: false` opens a new connection for each request. The next round starts 3 s after the
  // last answer of the one before.
  return `
    const { request } = require('node:https');
    const ask = (url) => new Promise((done) => {
      const options = { method: 'POST', agent: false, rejectUnauthorized: false };
      request(url + '/kvTerm/sysloads', options, (answer) => answer.resume().on('end', done)).end('{}');
    });
    (async () => {
      for (;;) {
        await Promise.all(${JSON.stringify(urls)}.map(ask));
        await new Promise((next) => setTimeout(next, 3000));
      }
    })();`;
}
