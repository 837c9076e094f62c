/*
 * Checks when a start on Windows is refused, once for the files beside the native module, which
 * are made in a temporary folder, and once for the build number.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { checkLocalConptyAssets, requireWindowsBuild } from './conpty_library';

test('a missing, empty or odd console file stops a start on Windows', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kv-conpty-'));
  const check = () => checkLocalConptyAssets(join(folder, 'conpty.node'));
  mkdirSync(join(folder, 'conpty'));
  for (const name of ['conpty.node', 'conpty/conpty.dll']) writeFileSync(join(folder, name), 'x');
  expect(check).toThrow('LOCAL_PTY_UNAVAILABLE');
  const host = join(folder, 'conpty/OpenConsole.exe');
  writeFileSync(host, '');
  expect(check).toThrow('LOCAL_PTY_UNAVAILABLE');
  writeFileSync(host, 'x');
  check();
  rmSync(host);
  // A folder now has the expected name, so the path exists but isn't a file.
  mkdirSync(host);
  expect(check).toThrow('LOCAL_PTY_UNAVAILABLE');
  rmSync(folder, { recursive: true });
});

test('the console works from one build of Windows on', () => {
  requireWindowsBuild('10.0.18309');
  // The first is one build too low, the second has no third part, and the third isn't a number.
  for (const release of ['10.0.18308', '10.0', '10.0.x'])
    expect(() => requireWindowsBuild(release)).toThrow('LOCAL_PTY_UNAVAILABLE');
});
