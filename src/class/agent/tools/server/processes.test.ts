/*
 * Runs the list and inspect tools against the processes of a shared test server and checks the
 * text they print. Children and a replaced `ps` provide the cases that can't be left to chance: a
 * process that is surely busy, and a failing command. The limits on arguments are checked on the
 * built commands alone.
 */
import { spawn } from 'node:child_process';
import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { shareServer } from '../../../../../test/peers/shared_server';
import {
  buildProcessInspectCommand,
  buildProcessListCommand,
  processInspectTool,
  processListTool,
} from './processes';

let server: ServerFiles;
shareServer(ServerFiles.start, (started) => {
  server = started;
});

test('the busiest processes come first, as many as were asked for', async () => {
  const { ok, data } = await server.call(processListTool, { sort: 'memory', limit: 3 });
  const [names = '', ...rows] = String(data.stdout).trim().split('\n');
  // Index 5 is `%MEM`, the column that the header check below confirms.
  const shares = rows.map((row) => Number(row.trim().split(/\s+/)[5]));
  expect([ok, data.sort, data.limit, names.trim().split(/\s+/)[5]]).toEqual([true, 'memory', 3, '%MEM']);
  // The copy matters: `sort` works in place, and the list would otherwise be compared with itself.
  expect(shares).toEqual([...shares].sort((a, b) => b - a));
  expect(shares).toHaveLength(3);

  // An endless loop uses CPU time during the second that the script measures.
  const busy = spawn('sh', ['-c', 'while :; do :; done']);
  // Other processes may be busier, so the list is a long one.
  const now = String((await server.call(processListTool, { limit: 50 })).data.stdout).split('\n');
  busy.kill('SIGKILL');
  // If the child isn't listed, this is undefined, and the NaN made from it fails the check below.
  const share = now.find((row) => row.startsWith(`${busy.pid} `))?.split(' ')[4];
  expect(Number(share)).toBeGreaterThan(0);

  // The script must stop when `ps` fails and pass its message on, instead of printing a header
  // with no rows.
  const mend = server.replaceCommand('ps', 'echo "ps: unrecognized option: sort" >&2; exit 1');
  expect(await server.call(processListTool, {})).toMatchObject({
    ok: false,
    error: 'ps: unrecognized option: sort\n',
  });
  mend();
});

test.each([
  [999, 50],
  [-5, 1],
  [2.5, 2],
  ['text', 20],
  [undefined, 20],
])('a limit of %s lists %s processes', (asked, limit) => {
  // An unknown sort value falls back to `cpu` and doesn't reach the command.
  const list = buildProcessListCommand('cpu; id', asked);
  expect([list.sortBy, list.limit, list.command.includes(`head -n ${limit} `)]).toEqual(['cpu', limit, true]);
});

test('one process is described without its command line; one that has gone is none', async () => {
  const { ok, data } = await server.call(processInspectTool, { pid: process.pid });
  const { stdout } = data.execution as { stdout: string };
  expect([ok, data.pid]).toEqual([true, process.pid]);
  expect(stdout).toMatch(/^## process\n *\d+ .*\n\n## status\nName:.*\n(\w+:.*\n)+\n## executable\n/);
  // The path of the running script is an argument of this process, so it would show up if the
  // command line were printed.
  expect(stdout).not.toContain(process.argv[1]);

  const gone = { ok: false, error: '进程不存在\n', data: { execution: { exitCode: 66 } } };
  expect(await server.call(processInspectTool, { pid: 4_194_304 })).toMatchObject(gone);
  // Unlike the signal tool, this one refuses even `'42'`, a number given as text.
  for (const pid of [undefined, 0, 4_194_305, '42; id', '42'])
    expect(() => buildProcessInspectCommand(pid)).toThrow('pid必须是 1 到 4194304 之间的整数');
});
