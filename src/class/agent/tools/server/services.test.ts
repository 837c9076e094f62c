import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { shareServer } from '../../../../../test/peers/shared_server';
import {
  buildJournalQueryCommand,
  buildServiceListCommand,
  buildServiceStatusCommand,
  journalQueryTool,
  serviceListTool,
  serviceStatusTool,
} from './services';

let server: ServerFiles;
shareServer(ServerFiles.start, (started) => {
  server = started;
});

/** Answers like systemd 255. */
const SYSTEMCTL = `case "$*" in
'show --property=Version') echo Version=255.4 ;;
'status --no-pager --full -- web.service') echo '* web.service - Web'; exit 0 ;;
'status --no-pager --full -- old.service') echo '* old.service - Old'; echo '     Active: failed'; exit 3 ;;
'status --no-pager --full -- none') echo 'Unit none.service could not be found.' >&2; exit 4 ;;
'is-enabled -- web.service') echo enabled ;;
'is-enabled -- old.service') echo disabled; exit 1 ;;
'is-enabled -- none') echo 'Failed to get unit file state for none.service: No such file or directory' >&2; exit 1 ;;
'show --property=Id --property=LoadState -- sshd') printf 'Id=ssh.service\nLoadState=loaded\n' ;;
'show --property=Id --property=LoadState -- web.service') printf 'Id=web.service\nLoadState=loaded\n' ;;
'show --property=Id --property=LoadState -- '*) printf 'Id=%s.service\nLoadState=not-found\n' "$5" ;;
*--state=failed,auto-restart) echo 'old.service loaded failed failed Old' ;;
list-units*) yes 'web.service loaded active running Web' | head -n 400 ;;
*) echo "Unknown command verb $1." >&2; exit 1 ;;
esac`;

test('a server without systemd has no services to tell of, and says so', async () => {
  for (const tool of [serviceStatusTool, serviceListTool, journalQueryTool])
    expect(await server.call(tool, { service: 'web.service' })).toMatchObject({
      ok: false,
      error: expect.stringContaining('System has not been booted with systemd'),
    });
});

test('a stopped service is an answer, with what systemd says of it', async () => {
  const mend = server.replaceCommand('systemctl', SYSTEMCTL);
  for (const [service, active, stdout] of [
    [' web.service ', true, '* web.service - Web\n\n## is-enabled\nenabled\n'],
    ['old.service', false, '* old.service - Old\n     Active: failed\n\n## is-enabled\ndisabled\n'],
    ['none', false, expect.stringContaining('Unit none.service could not be found.\n')],
  ])
    expect(await server.call(serviceStatusTool, { service })).toMatchObject({
      ok: true,
      metadata: { active },
      data: { stdout },
    });
  mend();
});

test('services are listed up to a limit; a failing list is none', async () => {
  const mend = server.replaceCommand('systemctl', SYSTEMCTL);
  const { ok, data } = await server.call(serviceListTool, { limit: 300, state: 'running; id' });
  const { stdout } = data.execution as { stdout: string };
  expect([ok, data.state, stdout.match(/\n/g)?.length, data.hasMore]).toEqual([true, 'all', 300, true]);
  expect(await server.call(serviceListTool, { state: 'failed' })).toMatchObject({
    data: {
      state: 'failed',
      limit: 100,
      hasMore: false,
      execution: { stdout: 'old.service loaded failed failed Old\n' },
    },
  });
  server.replaceCommand('systemctl', `[ "$1" = show ] || { echo 'Connection timed out' >&2; exit 1; }`);
  expect(await server.call(serviceListTool, {})).toMatchObject({
    ok: false,
    error: 'Connection timed out\n',
  });
  mend();
});

test('a journal gives the newest lines of the time that was asked for', async () => {
  const mendSystem = server.replaceCommand('systemctl', SYSTEMCTL);
  const journal = (script: string, fields: object = {}) => {
    server.replaceCommand('journalctl', script);
    return server.call(journalQueryTool, { service: 'web.service', ...fields });
  };
  expect(await journal(`printf '<%s>' "$@"`, { priority: 'verbose', sinceMinutes: 10_080 })).toMatchObject({
    ok: true,
    data: {
      priority: 'info',
      execution: {
        stdout:
          '<--no-pager><--output=short-iso><--unit><web.service><--since><10080 minutes ago><--priority><info>',
      },
    },
  });
  // The newest lines stand last.
  expect(await journal('seq 1000', { limit: 2 })).toMatchObject({
    ok: true,
    data: { hasMore: true, execution: { stdout: '999\n1000\n' } },
  });
  expect(await journal('seq 2', { limit: 2 })).toMatchObject({ data: { hasMore: false } });
  expect(await journal('exit 1')).toMatchObject({ ok: false, error: '命令退出码：1' });
  // The journal knows a service only by its own name, and a removed one as well.
  const named = `case "$*" in *'--unit ssh.service'* | *'--unit old.service'*) echo line ;; esac`;
  for (const service of ['sshd', 'old'])
    expect(await journal(named, { service })).toMatchObject({ data: { execution: { stdout: 'line\n' } } });
  expect(await journal(named, { service: 'shhd' })).toMatchObject({ error: '没有这个 systemd 服务：shhd\n' });
  await expect(server.lookFirst(journalQueryTool, { service: 'shhd' })).rejects.toThrow('没有这个');
  await journal('echo "Hint: You are currently not seeing messages from other users" >&2');
  await expect(server.lookFirst(journalQueryTool, { service: 'sshd' })).rejects.toThrow('asRoot');
  mendSystem();
});

test('what is given is checked first', () => {
  for (const name of ['nginx; id', 'a'.repeat(129), '', undefined, "a'b"]) {
    expect(() => buildServiceStatusCommand(name)).toThrow('systemd 服务名称不合法');
    expect(() => buildJournalQueryCommand(name)).toThrow('systemd 服务名称不合法');
  }
  for (const limit of [0, 301, '200', null, 1.5])
    expect(() => buildServiceListCommand('all', limit)).toThrow('limit必须是 1 到 300 之间的整数');
  expect(() => buildJournalQueryCommand('a', 10_081)).toThrow('sinceMinutes必须是 1 到 10080 之间的整数');
});
