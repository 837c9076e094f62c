/*
 * Runs the built scripts in a local `sh` on a temporary folder and gives their output to the
 * matching parsers, so builder and parser are tested as a pair. Each test gets a fresh folder,
 * which is removed afterwards.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  buildDirectoryCreateCommand,
  buildDirectoryListCommand,
  parseDirectoryCreateOutput,
  parseDirectoryListOutput,
} from './directory_commands';
import { tellReasons } from './server_script';

let folder: string;
beforeEach(() => {
  // The quote and the space in the name make a script fail if it leaves a path unquoted.
  folder = mkdtempSync(join(tmpdir(), "it's a folder-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The script goes in by stdin. `tellReasons` turns the reasons it gives on stderr into the
 * messages that the tests compare.
 */
const run = ({ command }: { command: string }) => {
  const { stderr, ...end } = spawnSync('sh', { input: command, encoding: 'utf8' });
  return { ...end, stderr: tellReasons(stderr) };
};

test('one folder is made in one that stands, and nothing is touched that has its name', () => {
  const make = (name: string) => run(buildDirectoryCreateCommand(join(folder, name)));
  const path = join(folder, '-new $(id)');
  expect(parseDirectoryCreateOutput(make('-new $(id)').stdout)).toMatchObject({ status: 'created', path });
  expect(statSync(path).isDirectory()).toBe(true);
  // `-e` is false for a link to nowhere, so only the script's `-L` test notices that this name is
  // taken.
  symlinkSync('/nowhere', join(folder, 'dangling'));
  symlinkSync(path, join(folder, 'link'));
  for (const [name, status, stderr] of [
    ['-new $(id)', 73, '目标路径已存在\n'],
    ['dangling', 73, '目标路径已存在\n'],
    ['none/new', 66, '父目录不存在或是符号链接\n'],
    ['link/new', 66, '父目录不存在或是符号链接\n'],
  ] as const)
    expect([name, make(name)]).toMatchObject([name, { status, stderr }]);
  // Both paths end in a slash and so have an empty last name.
  for (const path of ['/', '/a/'])
    expect(() => buildDirectoryCreateCommand(path)).toThrow('目录路径必须是非根规范绝对路径');
  expect(buildDirectoryCreateCommand('/a')).toMatchObject({ parentPath: '/', name: 'a' });
});

test('the entries of a folder are listed, as many as were asked for', () => {
  const list = (limit?: unknown) => {
    const asked = buildDirectoryListCommand(folder, limit);
    return parseDirectoryListOutput(run(asked).stdout, asked.limit);
  };
  expect(list()).toEqual({ entries: [], hasMore: false });
  writeFileSync(join(folder, 'two\nlines'), 'text');
  expect(list()).toMatchObject({
    entries: [{ name: 'two\nlines', type: 'file', sizeBytes: 4 }],
    hasMore: false,
  });
  symlinkSync('.', join(folder, 'link'));
  // The limit 0 is raised to 1. The folder holds two entries by now, so one is left out and
  // reported by `hasMore`.
  expect(list(0)).toMatchObject({ entries: { length: 1 }, hasMore: true });
  const limits = [undefined, 'text', null, -3, 2.7, '5', 999].map(
    (limit) => buildDirectoryListCommand('/', limit).limit,
  );
  expect(limits).toEqual([100, 100, 1, 1, 2, 5, 200]);
  expect(run(buildDirectoryListCommand(join(folder, 'none')))).toMatchObject({
    status: 66,
    stderr: '目录不存在\n',
  });
});
