/*
 * Asks a test server for packages, first with dpkg answering for bash itself and then with scripts
 * put in place of the other managers' commands, and checks the rule for names by itself. Each test
 * that needs a server starts its own and stops it at the end, while the handles are opened once
 * for them all.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ServerFiles } from '../../../../test/peers/agent_files';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { packageQueryTool, validatePackageName } from './packages';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

test('a package is found as this machine knows it, and a missing one is a failure', async () => {
  const server = await ServerFiles.start();
  // The blanks are trimmed before the command is built, and the answer holds the trimmed name.
  const { ok, data } = await server.call(packageQueryTool, { name: ' bash ' });
  expect([ok, data.package]).toEqual([true, 'bash']);
  expect((data.execution as { stdout: string }).stdout).toMatch(
    /^manager=dpkg\nname=bash\nversion=\d.*\narchitecture=.+\nstatus=installed\n$/,
  );
  expect(await server.call(packageQueryTool, { name: 'no-such-package' })).toMatchObject({
    ok: false,
    error: 'dpkg-query: no packages found matching no-such-package\n',
  });
  await server.stop();
});

test('each manager is asked in its own way', async () => {
  const server = await ServerFiles.startSmall();
  // Without rpm the command finds no manager and ends in its last branch.
  rmSync(join(server.commands, 'rpm'));
  const query = () => server.call(packageQueryTool, { name: 'web' });
  expect(await query()).toMatchObject({ ok: false, error: 'supported package manager not found\n' });
  // The scripts echo their arguments: for rpm, $1 is -q, $4 is -- and $5 the name. A failing `apk
  // info -e` stops before `-a`, so nothing but the manager's line is left.
  for (const [manager, script, ok, stdout] of [
    ['rpm', 'echo "package web is not installed"; exit 1', false, 'package web is not installed\n'],
    ['rpm', 'echo "$1 $4 $5"', true, '-q -- web\n'],
    ['apk', 'exit 1', false, ''],
    ['apk', 'echo "$*"', true, 'info -e -- web\ninfo -a -- web\n'],
    ['pacman', 'echo "$*"', true, '-Qi -- web\n'],
  ] as const) {
    const mend = server.replaceCommand(manager, script);
    expect(await query()).toMatchObject({
      ok,
      data: { execution: { stdout: `manager=${manager}\n${stdout}` } },
      ...(!ok && { error: '命令退出码：1' }),
    });
    // The command takes the first manager it finds, and rpm comes before apk, so a replaced rpm
    // must be gone before the next manager's row.
    mend();
  }
  await server.stop();
});

test('only names of packages are asked for', () => {
  expect(validatePackageName('libssl3:amd64')).toBe('libssl3:amd64');
  // 129 characters are one too many, --help starts with a hyphen, and undefined is treated as an
  // empty name.
  for (const name of ['nginx; id', '--help', 'a'.repeat(129), '', undefined])
    expect(() => validatePackageName(name)).toThrow('软件包名称不合法');
});
