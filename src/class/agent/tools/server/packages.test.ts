/*
 * Runs the package tools on servers that belong to one test each, partly with the real dpkg and
 * apt, partly with short scripts put in place of the managers. Many of these scripts print their
 * own arguments, so the expected output is the command line that the tool has built. Others play a
 * fixed answer, such as a version on offer or an exit code. Tests that look first get back a
 * `call` with what was found, and passing it on ties the change to that finding.
 */
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { type Handles, openHandles } from '../../../../../test/peers/handles';
import {
  buildPackageActionCommand,
  packageActionTool,
  packageQueryTool,
  validatePackageName,
} from './packages';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

test('a package is found as this machine knows it, and a missing one is a failure', async () => {
  const server = await ServerFiles.start();
  // The spaces around the name are trimmed before dpkg is asked, and the result names the trimmed
  // package.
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
  // Without `rpm` no known manager is left on this server, so the first query must say so.
  rmSync(join(server.commands, 'rpm'));
  const query = () => server.call(packageQueryTool, { name: 'web' });
  expect(await query()).toMatchObject({ ok: false, error: '未找到受支持的软件包管理器\n' });
  // Each row gives a manager, its script, the expected success and what follows the `manager=`
  // line. The second `rpm` script leaves out its second and third arguments. `apk` is asked twice,
  // and with `exit 1` the first question already ends the query.
  for (const [manager, script, ok, stdout] of [
    ['rpm', 'echo "package web is not installed"; exit 1', false, 'package web is not installed\n'],
    ['rpm', 'echo "$1 $4 $5"', true, '-q -- web\n'],
    ['apk', 'exit 1', false, ''],
    ['apk', 'echo "$*"', true, 'info -e -- web\ninfo -a -- web\n'],
    ['pacman', 'echo "$*"', true, '-Qi -- web\n'],
  ] as const) {
    const mend = server.replaceCommand(manager, script);
    // Spreading `false` adds nothing, so the error is compared only in the rows that fail.
    expect(await query()).toMatchObject({
      ok,
      data: { execution: { stdout: `manager=${manager}\n${stdout}` } },
      ...(!ok && { error: '命令退出码：1' }),
    });
    // Takes the script away again, so that the next row is answered by its own manager.
    mend();
  }
  await server.stop();
});

test('only names of packages are asked for', () => {
  // A name may carry an architecture after a colon.
  expect(validatePackageName('libssl3:amd64')).toBe('libssl3:amd64');
  for (const name of ['nginx; id', '--help', 'a'.repeat(129), '', undefined])
    expect(() => validatePackageName(name)).toThrow('软件包名称不合法');
});

/** Has `apt-get` only say what it would do. */
const SIMULATED_APT = '/usr/bin/apt-get --simulate "$@" && echo "$*"';

test('apt upgrades only what is there, and never takes away or guesses', async () => {
  const server = await ServerFiles.start();
  server.replaceCommand('apt-get', SIMULATED_APT);
  const change = (name: string, action: string) => server.call(packageActionTool, { name, action });
  expect(await change('bash', 'upgrade')).toMatchObject({
    ok: true,
    data: {
      package: 'bash',
      action: 'upgrade',
      execution: { stdout: expect.stringContaining('--only-upgrade') },
    },
  });
  expect(await change('no-such-package', 'install')).toMatchObject({
    ok: false,
    error: expect.stringContaining('Unable to locate package no-such-package'),
  });
  // If no package has this name, apt can read the dot as a pattern, and `bas.` would then match
  // `bash`. The name must be taken literally.
  expect((await change('bas.', 'install')).error).toContain('Unable to locate package bas.');
  // This message is the tool's own: `apt-get` would have spoken of a package that it can't locate.
  expect((await change('no-such-package', 'upgrade')).error).toBe('软件包未安装，无法升级\n');

  // Prints 50,000 lines of two bytes, 100,000 bytes in all. So much output must not turn a change
  // that succeeded into a failure.
  server.replaceCommand('apt-get', 'yes | head -n 50000');
  expect(await change('bash', 'install')).toMatchObject({
    ok: true,
    data: { package: 'bash', action: 'install' },
  });
  // The script says nothing, so the exit code is all that the error can tell.
  server.replaceCommand('apt-get', 'exit 100');
  expect((await change('bash', 'install')).error).toBe('软件包动作退出码：100');
  await server.stop();
});

test('a new server gets its lists first, and the lock of another update is waited for', async () => {
  const server = await ServerFiles.start();
  const lists = server.makeFolder('lists', 0o777);
  // Points the tool to an empty folder for the lists, as on a server that has never fetched any.
  server.replaceCommand('apt-config', `echo "lists='${lists}/'"`);
  // Until `update` has made the lists file, any other call fails. After that the package is shown
  // only if the arguments hold the lock timeout of 600, so one result proves both the order and
  // the option.
  server.replaceCommand(
    'apt-get',
    `case "$*" in *update) : >${lists}/main_Packages; exit ;; esac
[ -e ${lists}/main_Packages ] || { echo 'E: Unable to locate package web' >&2; exit 100; }
case "$*" in *Lock::Timeout=600*) echo 'Inst web (1.2 Debian:12 [all])' ;; esac`,
  );
  const { call } = await server.lookFirst(packageActionTool, { name: 'web', action: 'install' });
  expect(call.found).toEqual({ packages: 'web 1.2' });
  await server.stop();
});

test('what is installed is what the person has read', async () => {
  const server = await ServerFiles.start();
  // The script prints the same for a simulation and for the change itself. The `Conf` line names
  // another version, so it would show in `found` if it were counted.
  const offer = (version: string) =>
    server.replaceCommand('apt-get', `echo "Inst web (${version} Debian:12 [all])"; echo "Conf web (1 a)"`);
  offer('1.2');
  const { call } = await server.lookFirst(packageActionTool, { name: 'web', action: 'install' });
  expect(call.found).toEqual({ packages: 'web 1.2' });
  // The offer is still 1.2, as in `call.found`, so the change goes ahead. Once 1.3 is on offer,
  // the same call must fail, as its finding no longer holds.
  expect(await server.call(packageActionTool, call)).toMatchObject({ ok: true });
  offer('1.3');
  expect(await server.call(packageActionTool, call)).toMatchObject({ ok: false });
  server.replaceCommand('apt-get', 'echo "E: Unable to locate package web" >&2; exit 100');
  // Here the look itself rejects, whereas a failed call returns a result with `ok: false`.
  const missing = server.lookFirst(packageActionTool, { name: 'web', action: 'install' });
  await expect(missing).rejects.toThrow('Unable to locate');
  await server.stop();
});

test('a package that conflicts with the new one stays', async () => {
  const server = await ServerFiles.start();
  // The least that an entry needs here. The empty line at its end separates it from the next one.
  const known = (name: string, fields: string) =>
    `Package: ${name}\nVersion: 1\nArchitecture: all\nMaintainer: a\nDescription: a\n${fields}\n\n`;
  // This file plays dpkg's list of installed packages, and `Packages` the list of a repository.
  // Installing `new-mail` is possible only by removing `old-mail`.
  server.make('installed', known('old-mail', 'Status: install ok installed'));
  server.make('Packages', known('new-mail', 'Conflicts: old-mail\nFilename: ./new\nSize: 1'));
  // `./` means that the lists lie in the folder itself, and `[trusted=yes]` lets apt use them
  // without a signature.
  server.make('sources', `deb [trusted=yes] file:${server.folder} ./\n`);
  for (const name of ['lists', 'cache', 'parts']) server.makeFolder(name, 0o777);
  // The replacement puts the folder before each name: `Cache "cache"` becomes `Dir::Cache
  // "<folder>/cache";`. Thus apt works on these files and not on the machine's own.
  const config = [
    ...['Cache "cache"', 'State::Lists "lists"', 'State::Status "installed"'],
    ...['Etc::SourceList "sources"', 'Etc::SourceParts "parts"', 'Etc::PreferencesParts "parts"'],
  ].map((line) => `Dir::${line.replace(' "', ` "${server.folder}/`)};\n`);
  // `Sandbox::User` keeps apt from switching to its own account for downloads, which might not be
  // able to read the folder. Automatic removal is switched on, and still nothing may be removed.
  const settings = server.make(
    'settings',
    [...config, 'APT { Sandbox::User "root"; Get::AutomaticRemove "true"; };\n'].join(''),
  );
  // The output of `update` goes to stderr, so that stdout holds nothing but the simulation's.
  server.replaceCommand(
    'apt-get',
    `export APT_CONFIG=${settings}
/usr/bin/apt-get update >&2 && /usr/bin/apt-get --simulate "$@"`,
  );
  expect(await server.call(packageActionTool, { name: 'new-mail', action: 'install' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('Packages need to be removed but remove is disabled'),
  });
  await server.stop();
});

test('every other manager does it in its own way, too', async () => {
  const server = await ServerFiles.startSmall();
  const change = (action: string) => server.call(packageActionTool, { name: 'web', action });
  expect((await change('install')).error).toBe('未找到受支持的软件包管理器\n');
  // `database` is the program that knows what is installed, and `manager` the one that makes the
  // change. For `pacman` both actions are the same command.
  for (const [manager, database, install, upgrade] of [
    ['dnf', 'rpm', 'install -y -- web', 'upgrade -y -- web'],
    ['yum', 'rpm', 'install -y -- web', 'update -y -- web'],
    ['apk', 'apk', 'add --no-cache -- web', 'upgrade --no-cache -- web'],
    ['pacman', 'pacman', '--noconfirm -S --needed -- web', '--noconfirm -S --needed -- web'],
  ] as const) {
    rmSync(join(server.commands, database), { force: true });
    // Lets the database answer its questions with `code`: 0 for installed, 1 for not installed.
    // For `apk` and `pacman` the same script also plays the manager, so it must not be replaced by
    // one that answers everything with 0.
    const know = (code: number) => {
      server.replaceCommand(database, `case $1 in -q | -Q | info) exit ${code} ;; esac; echo "$*"`);
      if (manager !== database) server.replaceCommand(manager, 'echo "$*"');
    };
    know(1);
    const said = async (action: string) => {
      const { ok, data } = await change(action);
      return [ok, (data.execution as { stdout: string }).stdout];
    };
    expect(await said('install')).toEqual([true, `manager=${manager}\naction=install\n${install}\n`]);
    // The package is not installed yet, so the upgrade ends before the manager is named, and
    // stdout stays empty.
    expect(await said('upgrade')).toEqual([false, '']);
    know(0);
    expect(await said('upgrade')).toEqual([true, `manager=${manager}\naction=upgrade\n${upgrade}\n`]);
    // A manager that stayed could be chosen in the next row: `dnf` and `yum` both go with `rpm`.
    rmSync(join(server.commands, manager));
  }
  await server.stop();
});

test('a change that has begun comes to its end without its connection, and is told as unknown', async () => {
  const server = await ServerFiles.start();
  const done = server.path('done');
  // Goes on only if its input is empty. It then climbs from its own process to the parents until
  // one is named `sshd`, and kills that one, which cuts the connection in the middle of the
  // change. `done` is written after a line to the lost output, so it proves that the script
  // outlived the connection.
  server.replaceCommand(
    'apt-get',
    `[ "$(cat)" ] && exit
session=$$
until case $(cat /proc/$session/comm) in sshd*) ;; *) false ;; esac; do
session=$(sed -n 's/^PPid:[[:space:]]*//p' /proc/$session/status)
done
kill -s KILL $session
echo said; echo done >'${done}'`,
  );
  await expect(server.call(packageActionTool, { name: 'bash', action: 'install' })).rejects.toThrow(
    '无法确认服务器上的命令是否已结束',
  );
  // The call has already been rejected while the script may still run, so the file is waited for.
  await expect.poll(() => existsSync(done)).toBe(true);
  await server.stop();
});

test('nothing but installing and upgrading one package is possible', () => {
  expect(() => buildPackageActionCommand('nginx', 'remove')).toThrow('软件包动作不受支持');
  // `apt-get install` takes a minus at the end of a name as an order to remove the package, also
  // after an architecture.
  for (const name of ['nginx; id', 'nginx-', 'nginx:amd64-'])
    expect(() => buildPackageActionCommand(name, 'install')).toThrow('软件包名称不合法');
});
