/*
 * Runs the service tool's scripts on a shared test server where small shell scripts take the place
 * of `systemctl`. These keep their state in files under `server.path`, so what one call leaves
 * behind shapes the next answer, and the order of calls within a test matters. Tests either call
 * the tool directly or go through `lookFirst`, whose findings then bind the later call. The last
 * two need no server: they check names, parsing and risk on the plain functions.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { shareServer } from '../../../../../test/peers/shared_server';
import { buildServiceActionCommand, parseServiceActionOutput, serviceActionTool } from './service_action';

let server: ServerFiles;
shareServer(ServerFiles.start, (started) => {
  server = started;
  // A started service is watched for some seconds, which the test needn't wait for.
  server.replaceCommand('sleep', ':');
});

/**
 * Serves both as a `printf` format inside single quotes and as the expected error, so a quote or
 * percent sign in it would break the script.
 */
const FAILED_JOB =
  'Job for web.service failed because the control process exited with error code.\nSee "systemctl status web.service" for details.\n';

test('a service counts as restarted only when it is active afterwards', async () => {
  const restart = (after: string, action: string) => {
    // The state file outlives each call. At first it is missing, which gives `inactive`; the
    // second restart then finds the `active` that the first one wrote.
    server.replaceCommand(
      'systemctl',
      `state='${server.path('state')}'
case "$*" in
'is-active -- web.service') cat "$state" 2>/dev/null || { echo inactive; exit 3; } ;;
'restart -- web.service') echo ${after} >"$state"; ${action} ;;
esac`,
    );
    return server.call(serviceActionTool, { service: 'web.service', action: 'restart' });
  };
  expect(await restart('active', 'true')).toMatchObject({
    ok: true,
    data: { service: 'web.service', statusBefore: 'inactive', statusAfter: 'active', actionCode: 0 },
  });
  // The action itself succeeded, so its warning on stderr must not pass for the reason: the error
  // is made from the state instead.
  expect(await restart('activating', 'echo "Warning: The unit file changed on disk." >&2')).toMatchObject({
    ok: false,
    error: 'systemd restart 后服务状态：activating',
    data: { statusBefore: 'active', statusAfter: 'activating' },
  });
  expect(await restart('failed', `printf '${FAILED_JOB}' >&2; exit 1`)).toMatchObject({
    ok: false,
    error: FAILED_JOB,
    data: { statusAfter: 'failed', actionCode: 1 },
  });
  // 50000 lines of `y` are 100000 characters, more than the 65536 the tool accepts. The closing
  // fields may be cut off, so no state is reported.
  expect(await restart('active', 'yes | head -n 50000')).toEqual({
    ok: false,
    error: 'systemd 动作输出被截断，服务状态未知',
  });
});

test('a service that dies a moment later was not started, and one that has done its work was', async () => {
  // `states` and `restarts` are lists of answers over time. `start` sets the counter to 0, each
  // `is-active` moves it on by one, and the last entry repeats once the list is used up.
  const start = (type: string, states: string, result: string, restarts: string) => {
    server.replaceCommand(
      'systemctl',
      `count='${server.path('count')}'
[ "$1" != start ] || echo 0 >"$count"
[ "$1" != is-active ] || { read -r at <"$count"; echo $((at + 1)) >"$count"; set -- ${states}; shift $((at < $# ? at : $# - 1)); echo "$1"; }
case "$*" in
*=Type*) echo Type=${type} ;;
*=Result*) echo Result=${result} ;;
*=NRestarts*) read -r at <"$count"; set -- ${restarts}; shift $((at < $# ? at : $# - 1)); echo "NRestarts=$1" ;;
esac`,
    );
    return server.call(serviceActionTool, { service: 'web', action: 'start' });
  };
  expect(await start('simple', 'active', 'success', '2')).toMatchObject({ ok: true });
  // The first two polls see `active`, the third sees `failed` and ends the watch early. The final
  // question repeats `failed`.
  expect(await start('simple', 'active active failed', 'exit-code', '0')).toMatchObject({
    ok: false,
    error: 'systemd start 后服务状态：failed，结果：exit-code',
  });
  // The counter is 2 right after the start and 5 after the five polls, so 5 - 2 = 3 restarts fall
  // into the watch. A constant 2, as in the first case, gives 0: older restarts don't count.
  expect(await start('simple', 'active', 'success', '2 2 5')).toMatchObject({
    ok: false,
    error: 'systemd start 后服务状态：active，5 秒内已退出并被自动重启 3 次',
  });
  // A oneshot unit isn't polled. `inactive` is a good end for it, provided that its result is
  // `success`.
  expect(await start('oneshot', 'inactive', 'success', '0')).toMatchObject({ ok: true });
  expect(await start('oneshot', 'failed', 'exit-code', '0')).toMatchObject({ ok: false });
});

test('a service is stopped when it is no longer active, and enabled when it starts at boot', async () => {
  const act = (action: string, after: string, atBoot = '') => {
    server.replaceCommand(
      'systemctl',
      `case $1 in is-active) echo ${after} ;; is-enabled) echo ${atBoot} ;; esac`,
    );
    return server.call(serviceActionTool, { service: 'web', action });
  };
  expect([(await act('stop', 'inactive')).ok, (await act('stop', 'active')).ok]).toEqual([true, false]);
  expect(await act('enable', 'inactive', 'enabled')).toMatchObject({ ok: true, data: { atBoot: 'enabled' } });
  // Whether the service runs plays no part for `enable` and `disable`; the answer of `is-enabled`
  // decides.
  expect((await act('disable', 'active', 'disabled')).ok).toBe(true);
  // `systemctl enable` ends with 0 here, yet `static` means that the unit still doesn't start at
  // boot.
  expect(await act('enable', 'active', 'static')).toMatchObject({
    ok: false,
    error: 'systemd enable 后服务状态：static',
  });
});

test('a service is restarted only as the person has read of it', async () => {
  // Every `show` gets this one line. It holds no `yes`, so the unit doesn't count as changed on
  // disk. The argument ends in a semicolon to prove that the program is cut off at ` ;
  // ignore_errors=` and not at the first semicolon.
  const unitRuns = (program: string, state = 'active') =>
    server.replaceCommand(
      'systemctl',
      `case $1 in
is-active) echo ${state} ;;
show) echo 'ExecStart={ path=${program} ; argv[]=${program} -g daemon on; ; ignore_errors=no ; pid=7 }' ;;
esac`,
    );
  unitRuns('/usr/bin/web');
  const args = { service: 'web', action: 'restart' };
  const { call } = await server.lookFirst(serviceActionTool, args);
  // The space at the end comes from `tr`, which turns the line break after each program into a
  // blank. Both sides of the later comparison carry it.
  expect(call.found).toEqual({ program: '/usr/bin/web -g daemon on; ', status: 'active' });
  expect(await server.call(serviceActionTool, call)).toMatchObject({ ok: true });
  // The first pair leaves `state` undefined, so it defaults to `active` and only the program
  // differs. In the second only the state does: a restart would start what somebody has stopped.
  for (const [program, state] of [['/tmp/other'], ['/usr/bin/web', 'inactive']] as const) {
    unitRuns(program, state);
    expect(await server.call(serviceActionTool, call)).toMatchObject({
      ok: false,
      error: expect.stringContaining('web'),
    });
  }
});

test('a service whose file was changed starts by the new one, which the person has read', async () => {
  /** Answers like systemd 252, which shows nothing of a new drop-in before it has read that. */
  const unit = (program: string, inFile = program) =>
    server.replaceCommand(
      'systemctl',
      `loaded='${server.path('loaded')}'
case "$*" in
*NeedDaemonReload*) [ -e "$loaded" ] && echo NeedDaemonReload=no || echo NeedDaemonReload=yes ;;
daemon-reload) touch "$loaded" ;;
*ExecStart*) [ -e "$loaded" ] && program='${program}' || program=/usr/bin/old
echo "ExecStart={ path=x ; argv[]=$program ; ignore_errors=no ; pid=7 }" ;;
cat*) printf '%s\n' '# /etc/systemd/system/web.service' '[Service]' 'ExecStart=/usr/bin/old' 'ExecStart=' 'ExecStart=-${inFile}' ;;
is-active*) echo active ;;
restart*) touch '${server.path('restarted')}' ;;
esac`,
    );
  const args = { service: 'web', action: 'restart' };
  // The file spells the same command with two blanks, a continued line and quotes. The script has
  // to reduce it to the form systemd shows, or the comparison after the reload would refuse an
  // unchanged program. The empty `ExecStart=` drops the old program, and the `-` prefix is
  // stripped.
  unit('/usr/bin/web --port 80', '/usr/bin/web  --port \\\n "80"');
  const { call } = await server.lookFirst(serviceActionTool, args);
  expect(call.found).toEqual({ program: '/usr/bin/web --port 80 ', status: 'active' });
  expect(await server.call(serviceActionTool, call)).toMatchObject({ ok: true });
  // Without `loaded` the unit counts as changed again, and a leftover `restarted` would spoil the
  // check below.
  for (const name of ['loaded', 'restarted']) rmSync(server.path(name));

  // The file reads as `/usr/bin/web`, but after the reload systemd names `/tmp/other`. The first
  // comparison therefore passes and the second one, after `daemon-reload`, ends the script before
  // the restart.
  unit('/tmp/other', '/usr/bin/web');
  const unread = await server.lookFirst(serviceActionTool, args);
  expect(await server.call(serviceActionTool, unread.call)).toMatchObject({ ok: false });
  expect(existsSync(server.path('restarted'))).toBe(false);
  // The refused call has already made systemd reload, so this look takes the program from systemd
  // and not from the file.
  const again = await server.lookFirst(serviceActionTool, args);
  expect(again.call.found).toMatchObject({ program: '/tmp/other ' });
});

test('nobody is asked about a service that is not there', async () => {
  const mend = server.replaceCommand('systemctl', 'echo LoadState=not-found');
  const asked = server.lookFirst(serviceActionTool, { service: 'wep', action: 'restart' });
  await expect(asked).rejects.toThrow('没有这个 systemd 服务：wep');
  mend();
});

test('a service that would refuse its settings is left alone', async () => {
  const mends = [
    server.replaceCommand('systemctl', `echo "$1" >>'${server.path('asked')}'`),
    server.replaceCommand('nginx', 'echo "unknown directive" >&2; exit 1'),
  ];
  // The failed check ends the script before `action_code` is printed, so the error is stderr: the
  // reason's code turned into its text, then the words of `nginx`.
  for (const action of ['restart', 'reload'])
    expect(await server.call(serviceActionTool, { service: 'nginx.service', action })).toMatchObject({
      ok: false,
      error: '配置检查未通过，服务保持原状：\nunknown directive\n',
    });
  // One `show` per call is all that reached `systemctl`; neither action was sent.
  expect(readFileSync(server.path('asked'), 'utf8')).toBe('show\nshow\n');
  for (const mend of mends) mend();
});

test('a server without systemd says so', async () => {
  // Needs a server of its own, on which no test has replaced `systemctl`, and has to stop it
  // itself.
  const bare = await ServerFiles.start();
  expect(await bare.call(serviceActionTool, { service: 'web', action: 'reload' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('System has not been booted with systemd'),
  });
  await bare.stop();
});

test('only what was meant to be done is done, and only what is known is told', () => {
  expect(() => buildServiceActionCommand('nginx; id', 'reload')).toThrow('systemd 服务名称不合法');
  expect(() => buildServiceActionCommand('nginx', 'mask')).toThrow('systemd 服务动作不受支持');
  for (const unit of ['ssh', 'sshd.service', 'ssh.socket', 'NetworkManager'])
    for (const action of ['stop', 'disable'])
      expect(() => buildServiceActionCommand(unit, action)).toThrow('无法再登录服务器');
  for (const unit of ['poweroff.target', 'systemd-reboot', 'systemd-suspend.service', 'user.slice'])
    expect(() => buildServiceActionCommand(unit, 'restart')).toThrow('影响整台主机');
  for (const unit of ['systemd-resolved.service', 'docker.socket', 'user@1000.service', 'target'])
    expect(buildServiceActionCommand(unit, 'restart')).toMatchObject({ service: unit });
  // Of a repeated field the last value wins, so `failed` replaces `x`; a missing state becomes
  // `unknown`.
  expect(parseServiceActionOutput('status_after=x\n\nstatus_after=failed\naction_code=1\n')).toEqual({
    statusBefore: 'unknown',
    statusAfter: 'failed',
    actionCode: 1,
    ...{ result: '', type: '', restarts: 0 },
  });
  // `Number` would read an empty code as 0, a success, and `1e1` as 10, so digits are required;
  // 256 exceeds the highest exit code.
  for (const output of ['', 'action_code=256', 'action_code=', 'action_code=1e1'])
    expect(() => parseServiceActionOutput(output)).toThrow('无法解析 systemd 动作结果');
});

test('whoever would take away what protects a server asks, in each mode but full access', () => {
  const riskOf = (service: string, action: string) => serviceActionTool.riskOf?.({ service, action });
  expect([riskOf('fail2ban', 'stop'), riskOf('ufw.service', 'disable')]).toEqual(
    Array(2).fill('destructive'),
  );
  // A restart brings the protection back, and `nginx` isn't part of it, so both stay at `write`.
  expect([riskOf('fail2ban', 'restart'), riskOf('nginx', 'stop')]).toEqual(Array(2).fill('write'));
});
