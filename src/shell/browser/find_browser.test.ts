/*
 * Checks the search for browsers without starting one: platform and environment are passed in, so
 * the paths of three systems can be checked on any machine, and the choice is made among small
 * scripts in a temporary folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { browserPlaces, findBrowser, passOverBrowser } from './find_browser';

test('browsers are looked for where each system keeps them', () => {
  expect(browserPlaces('linux', { PATH: '/opt/bin:/usr/bin' })).toContain('/usr/bin/chromium');
  expect(browserPlaces('win32', { ProgramFiles: 'C:\\Program Files' })).toContain(
    'C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe',
  );
  expect(browserPlaces('darwin', { HOME: '/Users/me' })).toContain(
    '/Users/me/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  );
});

test('one that only starts a snap comes last, and one that has opened no window gives way while there is another', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kv-browsers-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const install = (name: string, script: string) => {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    // Without the executable bit, `findBrowser` would skip the file.
    writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    return path;
  };
  // The text `/snap/bin/` in so small a script marks it as a snap.
  const snap = install('chromium-browser', 'exec /snap/bin/chromium "$@"');
  const chrome = install('google-chrome', 'exec /opt/google/chrome/chrome "$@"');
  const env = { PATH: folder };
  expect(findBrowser('linux', env)).toBe(chrome);
  // Passing over Chrome leaves the snap, hence true. Passing over the snap too leaves nothing, so
  // the set of useless browsers is emptied and Chrome comes first again.
  expect(passOverBrowser('linux', env)).toBe(true);
  expect(findBrowser('linux', env)).toBe(snap);
  expect(passOverBrowser('linux', env)).toBe(false);
  expect(findBrowser('linux', env)).toBe(chrome);
});
