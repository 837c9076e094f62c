/** A line that carries nothing any more and doesn't end, as after a laptop has woken in another network. */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type SlowLine, startSlowLine } from '../peers/slow_line';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { dropFromDesktop } from './desktop_drop';
import { fileRow } from './file_row';
import { label } from './label';
import { type Program, startProgram } from './program';

/**
 * At this rate the 25,000,000 bytes of the upload need more than eight seconds, so it is still
 * under way when the line falls silent after the first 5,000,000.
 */
const BYTES_A_SECOND = 3_000_000;

let program: Program;
let page: Page;
let server: SshServer;
let line: SlowLine;
let folder: string;
let tools: string;

beforeAll(async () => {
  tools = mkdtempSync(join(tmpdir(), 'kv-woken-'));
  // mkdtemp lets in nobody but its owner. The user who logs in to the server may be another, and
  // has to run `rm` from here and write `removed` beside it.
  chmodSync(tools, 0o777);
  // Deleting `large` notes its arguments and then hangs for an hour, so it has begun but gives no
  // answer. Each start adds a line, which makes a repeated one countable. Other calls go on to the
  // real `rm`.
  const rm = `#!/bin/sh\ncase "$*" in */large*) echo "$*" >>${tools}/removed; sleep 3600;; esac\nexec /bin/rm "$@"\n`;
  writeFileSync(join(tools, 'rm'), rm, { mode: 0o755 });
  const config = [`SetEnv PATH=${tools}:/usr/bin:/bin`];
  [program, server] = await Promise.all([startProgram(), startSshServer({ config })]);
  line = await startSlowLine(server.port, BYTES_A_SECOND);
  page = program.page;
  folder = join(server.home, 'site');
  mkdirSync(join(folder, 'large'), { recursive: true });
  execFileSync('chown', ['-R', '--reference', server.home, folder]);
  // The port of the slow line replaces the server's own, so whatever the program sends passes
  // through what the test can silence.
  const access = { ...accessByKey(server), port: line.port, osType: 0, homeDir: folder };
  await page.evaluate((host) => window.terminal.add({ ...host, name: '网站' }), access);
});
afterAll(async () => {
  line.close();
  await Promise.all([program.stop(), server.stop()]);
  rmSync(tools, { recursive: true });
});

const pane = () => page.locator('.sftp-explorer .file-pane:visible');
const row = (name: string) => fileRow(pane(), name);
/**
 * Splitting gives one piece more than there are matches: two logins make three pieces.
 */
const logins = () => server.log().split('Accepted publickey').length - 1;

test('files and transfers go on by themselves over another login, and no change is made twice', async () => {
  await page.getByRole('treeitem', { name: '网站' }).dblclick();
  await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  await row('large').waitFor();
  const sent = join(program.home, 'backup');
  // With random content, a piece that is lost, repeated or misplaced shows when the files are
  // compared.
  writeFileSync(sent, randomBytes(25_000_000));
  const { x = 0, y = 0, width = 0, height = 0 } = (await pane().boundingBox()) ?? {};
  await dropFromDesktop(page, [sent], x + width / 2, y + height / 2);
  // Looks at every entry, so it needn't know under which name the upload is written meanwhile.
  const arriving = () => readdirSync(folder).map((name) => statSync(join(folder, name)).size);
  await until(() => expect(Math.max(...arriving())).toBeGreaterThan(5_000_000));

  await row('large').click();
  await page.keyboard.press('Delete');
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.delete') })
    .click();
  const removals = () =>
    existsSync(join(tools, 'removed')) ? readFileSync(join(tools, 'removed'), 'utf8') : '';
  // The deletion must have begun on the server before the silence, or its outcome wouldn't be in
  // doubt.
  await until(() => expect(removals()).not.toBe(''));

  line.fallSilent();
  // Made on the disk, past the program: its row can come only from a listing read after the
  // silence.
  writeFileSync(join(folder, 'since then'), '');
  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  await row('since then').waitFor();
  // The terminal is told without a key, and its only line stays in sight.
  const silence = await page
    .getByRole('alert')
    .filter({ hasText: label('extra.terminal.silent') })
    .boundingBox();
  const cursor = await page.locator('.terminal-pane .xterm-cursor').boundingBox();
  // Without an alert the left side is undefined and the check fails. A missing cursor counts as 0.
  expect(silence?.y).toBeGreaterThan((cursor?.y ?? 0) + (cursor?.height ?? 0));
  await page.getByText('不确定这项操作是否已完成').waitFor();
  // One line means that the deletion wasn't started again over the new login.
  expect(removals().trim().split('\n')).toHaveLength(1);

  await row('backup').waitFor({ timeout: 90_000 });
  execFileSync('cmp', [sent, join(folder, 'backup')]);
  // Counts from the server's start, so logins before the silence are included and one more for any
  // reason fails.
  expect(logins()).toBe(3);
});
