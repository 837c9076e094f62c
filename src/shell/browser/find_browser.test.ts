import { expect, test } from 'vitest';
import { browserPlaces } from './find_browser';

test('browsers are looked for where each system keeps them, those that cannot serve us last', () => {
  const linux = browserPlaces('linux', { PATH: '/snap/bin:/usr/bin' });
  expect(linux[0]).toBe('/usr/bin/chromium');
  expect(linux.indexOf('/snap/bin/chromium')).toBeGreaterThan(linux.indexOf('/usr/bin/brave-browser'));
  expect(browserPlaces('win32', { ProgramFiles: 'C:\\Program Files' })).toContain(
    'C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe',
  );
  expect(browserPlaces('darwin', { HOME: '/Users/me' })).toContain(
    '/Users/me/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  );
});
