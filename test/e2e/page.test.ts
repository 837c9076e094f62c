import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { X11Clipboard } from '../../src/shell/system/x11_clipboard';
import { XDisplay } from '../../src/shell/system/x11_display';
import { type SessionBus, startColourScheme, startSessionBus } from '../peers/session_bus';
import { dropFromDesktop } from './desktop_drop';
import { type Program, startProgram } from './program';

let program: Program;
let session: SessionBus;
let setColourScheme: (scheme: 'dark' | 'light') => void;
let opened: () => string[];
const folder = mkdtempSync(join(tmpdir(), 'kv-page-'));

beforeAll(async () => {
  // The bus comes first, because the colour scheme service is started on it and the program gets
  // its address in the environment.
  session = await startSessionBus();
  setColourScheme = await startColourScheme(session);
  // In place of the system's browser: it notes what it was given.
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$@" >> ${folder}/opened\n`);
  chmodSync(join(folder, 'xdg-open'), 0o755);
  // Until the first address arrives there is no file to read, and that counts as nothing opened.
  opened = () => {
    try {
      return readFileSync(join(folder, 'opened'), 'utf8').trim().split('\n');
    } catch {
      return [];
    }
  };
  program = await startProgram({
    env: { DBUS_SESSION_BUS_ADDRESS: session.address, PATH: `${folder}:${process.env.PATH}` },
  });
});
afterAll(async () => {
  await program.stop();
  session.close();
  rmSync(folder, { recursive: true });
});

test('the page calls a service and gets its answer', async () => {
  const answer = await program.page.evaluate(() => window.settings.get());
  expect(answer).toMatchObject({ ok: true });
});

/** Gone after any reload or navigation. */
beforeEach(() => program.page.evaluate(() => void Object.assign(window, { mark: 'same document' })));
/**
 * Undefined once the document has been replaced, since the mark lives on its `window` alone.
 */
const mark = () => program.page.evaluate(() => (window as unknown as { mark?: string }).mark);

test('other addresses open in the system browser, whatever way the page takes', async () => {
  const { page } = program;
  await page.evaluate(async () => {
    const link = document.createElement('a');
    link.href = 'https://example.invalid/link';
    link.target = '_blank';
    document.body.append(link);
    link.click();
    window.open('https://example.invalid/open');
    location.href = 'https://example.invalid/location';
    // The `$(`, `&` and quotes would be changed or carried out if a shell ever read this address.
    // The script notes one argument per line, so it has to arrive whole and as a single argument.
    await window.utils.openUrl('https://example.invalid/$(touch x)?a=1&b="2"');
  });
  // The calls may arrive in any order, hence the sorting; `$` sorts before letters, which puts the
  // address from `openUrl` first.
  await expect
    .poll(() => opened().sort())
    .toEqual([
      'https://example.invalid/$(touch x)?a=1&b="2"',
      'https://example.invalid/link',
      'https://example.invalid/location',
      'https://example.invalid/open',
    ]);
  // A text that begins with dashes would be an option to the opener, not an address, so the call
  // has to fail.
  expect(await page.evaluate(() => window.utils.openUrl('--version'))).toEqual({
    ok: false,
    error: '无法打开网址',
  });
  expect(await mark()).toBe('same document');
  expect(page.context().pages()).toHaveLength(1);
});

test('no address that gets into the page carries out what the page has read', async () => {
  const { page, refused } = program;
  const received = vi.fn();
  const stranger = createServer(received).listen(0, '127.0.0.1');
  await once(stranger, 'listening');
  const address = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}/?password=secret`;
  // Each entry pairs the directive that must stop the load with markup that tries it. The entries
  // stand in alphabetical order of the directives, because the reported ones are sorted before the
  // comparison.
  const ways = [
    ['frame-src', `<iframe src="${address}"></iframe>`],
    ['img-src', `<img src="${address}">`],
    ['img-src', `<p style="background: url('${address}')">text</p>`],
    ['media-src', `<video src="${address}"></video>`],
    ['object-src', `<object data="${address}"></object>`],
    ['script-src-attr', `<img src="data:," onerror="new Image().src = '${address}'">`],
    ['style-src-elem', `<link rel="stylesheet" href="${address}">`],
    ['style-src-elem', `<style>@import url("${address}")</style>`],
  ] as const;
  const held = await page.evaluate(
    async (texts) => {
      const rules: string[] = [];
      const place = document.createElement('div');
      document.body.append(place);
      // The listener is in place before the markup goes in, so no violation is missed. `push`
      // returns the new length, so the eighth report, one for each text, ends the wait.
      await new Promise<void>((done) => {
        addEventListener('securitypolicyviolation', ({ effectiveDirective }) => {
          if (rules.push(effectiveDirective) === texts.length) done();
        });
        place.innerHTML = texts.join('');
      });
      place.remove();
      return rules.sort();
    },
    ways.map(([, text]) => text),
  );
  // They were meant.
  refused.length = 0;
  expect(held).toEqual(ways.map(([rule]) => rule));
  // The reports alone show that a rule was applied; the silent server shows that no request got
  // out by another way.
  expect(received).not.toHaveBeenCalled();
  stranger.close();
});

test('a dropped file or folder tells its path, and beside every drop zone does nothing', async () => {
  const { page } = program;
  await page.evaluate(() => {
    const zone = document.createElement('div');
    zone.style.cssText = 'position:fixed;z-index:99999;top:500px;left:300px;width:200px;height:100px';
    zone.addEventListener('dragover', (event) => event.preventDefault());
    zone.addEventListener('drop', (event) => {
      event.preventDefault();
      const files = [...(event.dataTransfer?.files ?? [])];
      void Promise.all(files.map((file) => window.utils.getPathForFile(file))).then((paths) =>
        Object.assign(window, { paths }),
      );
    });
    document.body.append(zone);
  });
  const files = [join(folder, '日志 1.txt'), join(folder, '文件夹')];
  writeFileSync(files[0] ?? '', 'x');
  mkdirSync(files[1] ?? '');
  // The zone covers 300 to 500 across and 500 to 600 down, so this drop falls beside it and the
  // next one, at 350 and 550, inside. A browser left to itself would open a file dropped beside
  // the zone and lose the mark.
  await dropFromDesktop(page, files, 900, 800);
  await dropFromDesktop(page, files, 350, 550);
  const paths = () => page.evaluate(() => (window as unknown as { paths?: unknown }).paths);
  await expect.poll(paths).toEqual(files.map((data) => ({ ok: true, data })));
  expect(await mark()).toBe('same document');
  expect(page.context().pages()).toHaveLength(1);
});

test('the clipboard is open to the page, and its files to the program', async () => {
  const { page, display } = program;
  const text = await page.evaluate(async () => {
    await navigator.clipboard.writeText('复制的文字');
    return navigator.clipboard.readText();
  });
  expect(text).toBe('复制的文字');

  const files = join(folder, 'copied');
  // Long enough to come in pieces.
  const uris = Array.from({ length: 900 }, (_, at) => `file://${folder}/${at}-${'x'.repeat(400)}`);
  writeFileSync(files, ['copy', ...uris, `file://${folder}/opened`].join('\n'));
  // It stays to serve the content, so its output must not be waited for.
  const copy = `xclip -selection clipboard -t x-special/gnome-copied-files ${files} >/dev/null 2>&1`;
  await display.run('sh', '-c', copy);
  expect(await page.evaluate(() => window.common.readClipboardFilePaths())).toEqual({
    ok: true,
    data: [join(folder, 'opened')],
  });
});

test('what was copied here is there however busy the desktop is', async () => {
  // `XDisplay.open` takes no argument, so the display is named through the environment of the test
  // process.
  process.env.DISPLAY = program.display.name;
  const display = await XDisplay.open();
  const clipboard = new X11Clipboard(display);
  await clipboard.write('text/plain', Buffer.from('ours'));
  // It never comes to asking anybody.
  display.client.ConvertSelection = () => {};
  // `ConvertSelection` is the X request for another client's content. With it doing nothing, the
  // text can only come from what the clipboard object itself holds.
  expect(await clipboard.readText('text/plain')).toBe('ours');
  display.client.terminate();
});

test('the page follows the colour scheme of the system', async () => {
  const isDark = () => program.page.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches);
  // Both schemes are set in turn, since one alone might match what the page shows by default.
  setColourScheme('dark');
  await expect.poll(isDark).toBe(true);
  setColourScheme('light');
  await expect.poll(isDark).toBe(false);
});
