import { execFile } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { siteSettings } from '../../src/rules/site_settings';
import { type Display, openDisplay, type Program, removeHome, startProgram } from './program';

const run = promisify(execFile);

let display: Display;
let home: string;
beforeAll(async () => {
  display = await openDisplay();
  home = mkdtempSync(join(tmpdir(), 'kv-start-'));
});
afterAll(() => {
  display.close();
  removeHome(home);
});

async function quit(program: Program): Promise<void> {
  program.process.kill('SIGTERM');
  expect(await program.ended).toBe(0);
}

test('the page keeps its storage, and survives the loss of its port', async () => {
  const first = await startProgram({ home, display });
  await first.page.evaluate(() => localStorage.setItem('kept', 'yes'));
  const address = new URL(first.page.url());
  await quit(first);

  const second = await startProgram({ home, display });
  expect(new URL(second.page.url()).port).toBe(address.port);
  expect(await second.page.evaluate(() => localStorage.getItem('kept'))).toBe('yes');
  await quit(second);

  const stranger = createServer((_, response) => response.end('a stranger'));
  await new Promise<void>((done) => stranger.listen(Number(address.port), '127.0.0.1', done));
  const third = await startProgram({ home, display });
  expect(new URL(third.page.url()).port).not.toBe(address.port);
  expect(await third.page.evaluate(() => window.settings.get())).toMatchObject({ ok: true });
  stranger.close();
  await quit(third);
});

test('a finished sign-in comes back through the desktop entry to the running program', async () => {
  const tools = join(home, 'tools');
  mkdirSync(tools);
  writeFileSync(join(tools, 'xdg-open'), '#!/bin/sh\n');
  chmodSync(join(tools, 'xdg-open'), 0o755);
  const program = await startProgram({ home, display, env: { PATH: `${tools}:${process.env.PATH}` } });
  const entry = join(home, '.local/share/applications/kv-term.desktop');
  await expect.poll(() => readFileSync(entry, 'utf8')).toContain('MimeType=x-scheme-handler/kv;');
  await run('desktop-file-validate', [entry]);
  const [, launcher = ''] = /^Exec="(.*)" %u$/m.exec(readFileSync(entry, 'utf8')) ?? [];
  expect(launcher).toBe(resolve(import.meta.dirname, '../../bin/kv-term'));

  await program.page.evaluate((page) => {
    const events: unknown[] = [];
    Object.assign(window, { events });
    window.cloud_login_callbacks.on((event) => events.push(event));
    return window.utils.openUrl(page);
  }, `${siteSettings.userSite}/login/authorize?pageType=kv-term`);
  await run(launcher, [`--data-dir=${program.dataDir}`, 'kv://login?code=once'], {
    env: { ...process.env, HOME: home, DISPLAY: display.name },
  });
  // No build without a cloud service can sign anybody in, and the page is told so.
  await expect
    .poll(() => program.page.evaluate(() => (window as unknown as { events: object[] }).events))
    .toEqual([{ type: 'error', message: expect.any(String) }]);
  await quit(program);
});
