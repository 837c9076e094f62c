import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { shareServer } from '../../../../../test/peers/shared_server';
import { buildDirectoryUsageCommand, directoryUsageTool, diskUsageTool } from './storage';

let server: ServerFiles;
shareServer(ServerFiles.start, (started) => {
  server = started;
});

test('disks are told of in bytes and inodes, also when one of them can not be read', async () => {
  const usage = async () => {
    const { ok, data, error } = await server.call(diskUsageTool, {});
    return [
      ok,
      String(data.stdout)
        .match(/^(##.*|Filesystem .*)$/gm)
        ?.map((line) => line.slice(0, 12)),
      error,
    ];
  };
  const tables = ['## bytes', 'Filesystem  ', '## inodes', 'Filesystem  '];
  expect(await usage()).toEqual([true, tables, undefined]);
  server.replaceCommand('df', '/bin/df "$@"; echo "df: /mnt: Stale file handle" >&2; exit 1');
  expect(await usage()).toEqual([true, tables, undefined]);
  const mend = server.replaceCommand('df', 'echo "df: unrecognized option: P" >&2; exit 1');
  expect(await usage()).toEqual([false, undefined, 'df: unrecognized option: P\n']);
  mend();
});

test('the largest folders come first, as far as the login may look', async () => {
  const path = server.makeFolder("it's full");
  for (const [name, size] of [
    ['small', 10_000],
    ['large', 900_000],
    ['middle', 200_000],
  ] as const) {
    server.makeFolder(`it's full/${name}`);
    server.make(`it's full/${name}/file`, Buffer.alloc(size, 'a'));
  }
  const folders = async (limit?: number) => {
    const { ok, data } = await server.call(directoryUsageTool, { path, limit });
    const { stdout } = data.execution as { stdout: string };
    return [
      ok,
      data.incomplete !== undefined,
      ...[...stdout.matchAll(/\t(.*)\n/g)].map(([, folder]) => folder),
    ];
  };
  expect(await folders()).toEqual([
    true,
    false,
    path,
    ...['large', 'middle', 'small'].map((name) => join(path, name)),
  ]);
  server.makeFolder("it's full/locked", 0);
  expect(await folders(2)).toEqual([true, true, path, join(path, 'large')]);
});

test('a folder is measured only under the path that was approved', async () => {
  const folder = server.makeFolder('real');
  server.makeFolder('real/inner');
  const link = server.path('link');
  symlinkSync(folder, link);
  for (const [path, error, exitCode] of [
    [link, '只能分析非符号链接目录\n', 65],
    [server.path('none'), '目录不存在\n', 66],
    [server.make('file'), '只能分析非符号链接目录\n', 65],
    [join(link, 'inner'), '路径不是远端规范路径\n', 65],
  ])
    expect(await server.call(directoryUsageTool, { path })).toMatchObject({
      ok: false,
      error,
      data: { execution: { exitCode } },
    });
  expect(() => buildDirectoryUsageCommand('/tmp/../etc')).toThrow('文件路径不能包含相对路径段');
  expect(() => buildDirectoryUsageCommand('/var', 4)).toThrow('maxDepth必须是 1 到 3 之间的整数');
  expect(() => buildDirectoryUsageCommand('/var', 1, 101)).toThrow('limit必须是 1 到 100 之间的整数');
});
