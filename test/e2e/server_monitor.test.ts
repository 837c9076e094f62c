/*
 * Drives the monitor panel of the running program against an SSH server that the tests start on
 * the same machine, so the figures shown can be held against those of the machine itself. All
 * tests share one page, one server and the folder `tools`, which comes first in the PATH of every
 * login; a script put there stands in for `df`, `cat` or `timeout`. The tests build on each other:
 * the first uses the tab opened during the set-up, `openAnew` closes that tab and opens it again,
 * and the last one stops the server.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir, totalmem } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { formatByteSize } from '../../src/web/widgets/format_byte_size';
import { freePort } from '../peers/free_port';
import { commandsWith, longSleep } from '../peers/processes';
import { startSlowLine } from '../peers/slow_line';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
let page: Page;
let server: SshServer;
/** What the server finds here takes the place of its own programs. */
const tools = mkdtempSync(join(tmpdir(), 'kv-tools-'));

beforeAll(async () => {
  // mkdtempSync lets only the owner into the folder, while a login as another user has to find the
  // scripts in it.
  chmodSync(tools, 0o755);
  // The PATH names the folder and not its content, so scripts can come and go later without a new
  // start of the server.
  [server, program] = await Promise.all([
    startSshServer({ config: [`SetEnv PATH=${tools}:/usr/bin:/bin`] }),
    startProgram(),
  ]);
  page = program.page;
  server.trustIn(program.dataDir);
  // Also for commands, ahead of their output.
  writeFileSync(join(server.home, '.bashrc'), 'echo Welcome\n');
  // The function runs in the page and can not see variables from here, so the login goes along as
  // an argument.
  await page.evaluate(
    (login) => window.terminal.add({ ...login, name: '工作机', osType: 0 }),
    accessByKey(server),
  );
  await page.getByRole('treeitem', { name: '工作机' }).dblclick();
});
afterAll(async () => {
  // Both end before the folder goes, as logins to the server still look for programs in it.
  await Promise.all([program.stop(), server.stop()]);
  rmSync(tools, { recursive: true });
});

const toggle = () => page.getByRole('button', { name: label('terminal.monitor.Monitor') });
const panel = () => page.getByRole('complementary', { name: label('terminal.monitor.Monitor') });
const disks = () =>
  panel().locator('section', { has: page.getByRole('heading', { name: label('word.disk') }) });
/**
 * Looked for within the panel only, since terminals and file lists have retry buttons of their
 * own.
 */
const retry = () =>
  panel()
    .getByRole('button', { name: label('word.retry') })
    .click();
/** As `df` tells it. */
const rootUsage = () => execFileSync('df', ['-kP', '/'], { encoding: 'utf8' }).match(/\d+%/)?.[0] ?? '';
const replace = (tool: string, script: string) =>
  writeFileSync(join(tools, tool), `#!/bin/sh\n${script}\n`, { mode: 0o755 });

/**
 * Splitting gives one more than the number of logins, two logins giving 3, so only differences
 * between two calls mean anything.
 */
const logins = () => server.log().split('Accepted publickey for').length;

test('how a server is doing shows beside its terminal once it is asked for, and at once when asked again', async () => {
  await page.getByText('.bashrc').waitFor();
  const unwatched = logins();
  await toggle().click();
  await panel().getByText(formatByteSize(totalmem()), { exact: true }).waitFor();
  // The `^` with the `m` flag passes over PRETTY_NAME; `NAME="Debian GNU/Linux"` gives `Debian
  // GNU/Linux` without the quotes.
  const [, system = ''] = /^NAME="?([^"\n]+)/m.exec(readFileSync('/etc/os-release', 'utf8')) ?? [];
  await panel().getByText(system, { exact: true }).waitFor();
  // The usage is read anew with each try, because it may change while the test waits.
  await until(async () => expect(await disks().textContent()).toContain(rootUsage()));
  // The chart of a minute begins at its right edge, which stands for now.
  const line = panel().locator('.traffic-chart polyline').first();
  await until(async () => expect(await line.getAttribute('points')).toMatch(/^260\.0,/));
  expect(await findBarriers(page)).toEqual([]);

  await toggle().click();
  expect(await panel().count()).toBe(0);
  await toggle().click();
  // `count()` looks once and does not wait, so the figures must be there right after the click.
  expect(await panel().getByText('CPU').count()).toBe(1);
  // One login more covers both showings: opening the panel again must not log in a second time.
  expect(logins()).toBe(unwatched + 1);
});

async function openAnew(tool: string, script: string): Promise<void> {
  // A shell that still begins is asked about, and so is any while the server can not tell what runs there.
  await page.locator('.pane:visible', { hasText: 'tester$' }).waitFor();
  const card = page.locator('.tab-card', { hasText: '工作机' });
  await card.getByRole('button', { name: label('word.closeTab') }).click();
  await card.waitFor({ state: 'hidden' });
  // Put in place only once the old tab is gone, so that the next monitor meets the script from its
  // beginning. The script stays until the test removes it.
  replace(tool, script);
  await page.getByRole('treeitem', { name: '工作机' }).dblclick();
  await toggle().click();
}

test('a disk that hangs and tools of a small system cost nothing but their own figures', async () => {
  // 127 is what a shell answers for a command it can not find, so the server seems to have no
  // `timeout`.
  replace('timeout', 'exit 127');
  const noted = join(server.home, 'df');
  const sleep = longSleep();
  await openAnew('df', `touch ${noted}; exec ${sleep}`);
  await panel().getByText(formatByteSize(totalmem()), { exact: true }).waitFor();
  expect(await disks().textContent()).not.toContain('%');
  // The list holds the flag and then whatever still runs with this sleep. `[true]` therefore means
  // that the script did start and that nothing of it is left.
  await until(() => expect([existsSync(noted), ...commandsWith(sleep)]).toEqual([true]));
  expect(await panel().getByText('CPU').count()).toBe(1);

  // Takes only a call that begins with `-kP`. The full path is needed, since plain `df` would find
  // this script again. `timeout` is still replaced here.
  await openAnew('df', '[ "$1" = -kP ] || exit 1; /bin/df "$@"');
  await until(async () => expect(await disks().textContent()).toContain(rootUsage()));
  for (const tool of ['timeout', 'df']) rmSync(join(tools, tool));
});

test('whoever brings the monitor back after a lost line gets the terminals and files of all tabs, too', async () => {
  const line = await startSlowLine(server.port, 1_000_000);
  onTestFinished(() => line.close());
  // The login goes through the port of the line, so that cutting it hits all connections of this
  // entry and none of the other tab.
  await page.evaluate((login) => window.terminal.add({ ...login, name: '远方', osType: 0 }), {
    ...accessByKey(server),
    port: line.port,
  });
  const far = page.getByRole('treeitem', { name: '远方' });
  await far.dblclick();
  // The same server at another port counts as unknown and is asked about once.
  await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  const tabs = page.locator('.sftp-explorer');
  const files = page.locator('.sftp-explorer:visible').getByText('.bashrc');
  await files.waitFor();
  const before = await tabs.count();
  await far.dblclick();
  // Without this wait the file list of the first tab could pass for that of the second.
  await expect.poll(() => tabs.count()).toBe(before + 1);
  await files.waitFor();
  await toggle().click();
  await panel().getByText('CPU').waitFor();

  line.cut();
  // One of the two tabs is in the background, and `getByRole` leaves out hidden elements unless
  // told otherwise.
  const lost = page
    .locator('.sftp-explorer')
    .getByRole('button', { name: label('word.retry'), includeHidden: true });
  await expect.poll(() => lost.count()).toBe(2);
  // Only the monitor of the visible tab is asked to try again; the file lists of both tabs have to
  // follow by themselves.
  await retry();
  await panel().getByText('CPU').waitFor();
  await expect.poll(() => lost.count()).toBe(0);
});

test('a server that was away comes back in its own tab, with files and monitor, for whoever opens it again', async () => {
  const port = await freePort();
  await page.evaluate((login) => window.terminal.add({ ...login, name: '关着', osType: 0 }), {
    ...accessByKey(server),
    port,
  });
  // Known beforehand, so that no question about the key stands in the way once the port answers.
  appendFileSync(join(program.dataDir, 'known_hosts'), `[${server.host}]:${port} ${server.hostKeys[0]}\n`);
  const entry = page.getByRole('treeitem', { name: '关着' });
  const terminal = page.locator('.pane:visible');
  await entry.dblclick();
  await terminal.getByText(label('extra.terminal.retry')).waitFor();
  await toggle().click();
  await panel().getByText(label('terminal.monitor.failed.networkTitle')).waitFor();

  // Passes everything on in both directions, so the server seems to have come up at the port that
  // was closed until now.
  const line = createServer((socket) => {
    socket.pipe(connect(server.port, server.host)).pipe(socket);
  }).listen(port, server.host);
  onTestFinished(() => void line.close());
  await entry.dblclick();
  // The typed line holds no 42, so finding it proves that the shell has answered.
  await page.keyboard.type('echo $((6*7))\n');
  await terminal.getByText('42', { exact: true }).waitFor();
  await page.locator('.sftp-explorer:visible').getByText('.bashrc').waitFor();
  await panel().getByText('CPU').waitFor();
  // A single tab shows that the second opening used the first one again.
  expect(await page.locator('[data-workspace-tab]:visible').allTextContents()).toEqual([
    label('word.terminal'),
  ]);
});

test('a server that can not be watched says why, and is once it can', async () => {
  const noted = join(server.home, 'hanging');
  const sleep = longSleep();
  await openAnew('cat', `touch ${noted}; exec ${sleep}`);
  await panel().getByText('监控采集超时').waitFor();
  await until(() => expect([existsSync(noted), ...commandsWith(sleep)]).toEqual([true]));

  rmSync(join(tools, 'cat'));
  await retry();
  await panel().getByText('CPU').waitFor();
  // The server stays down from here on, so no test that needs it can come after this one.
  await server.stop();
  await panel().getByText('监控连接已断开').waitFor();
  await retry();
  await panel().getByText(label('terminal.monitor.failed.networkTitle')).waitFor();
});
