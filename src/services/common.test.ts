import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { RecordingShell } from '../../test/peers/recording_shell';
import { common } from '../common/common';
import { Common } from './common';

let folder: string;
let shell: RecordingShell;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-clip-'));
  shell = new RecordingShell({ userData: folder });
  common.shell = shell;
});
afterAll(() => {
  common.shell = null;
  rmSync(folder, { recursive: true });
});

test('the page gets the copied files that still exist, all of them or none', async () => {
  const path = (name: string) => join(folder, name);
  writeFileSync(path('file'), '');
  mkdirSync(path('folder'));
  symlinkSync(path('gone'), path('dangling'));
  const copied = ['folder', 'gone', 'dangling', 'file'].map((name) => `file://${path(name)}`);
  shell.answers.clipboard = {
    'text/plain': Buffer.from('/etc'),
    'text/uri-list;x=y': Buffer.from(copied.join('\n')),
  };
  expect(await Common.readClipboardFilePaths()).toEqual({ ok: true, data: [path('folder'), path('file')] });
  const many = Array.from({ length: 1500 }, (_, at) => `file://${path(String(at))}`);
  shell.answers.clipboard = { 'text/uri-list': Buffer.from(many.join('\n')) };
  expect(await Common.readClipboardFilePaths()).toMatchObject({ ok: false, code: 'CLIPBOARD_TOO_MANY' });
});

test('the page reads a small text, chosen or named', async () => {
  expect(await Common.readFile()).toEqual({ ok: true, data: '未选择任何内容' });
  const path = join(folder, 'text');
  shell.answers.chosenFiles = [path];
  writeFileSync(path, '文'.padEnd(2 * 1024 * 1024 - 2));
  expect(await Common.readFile()).toMatchObject({ ok: true, data: expect.stringMatching(/^文 /) });
  writeFileSync(path, ' '.repeat(2 * 1024 * 1024 + 1));
  expect(await Common.readPathFile(path)).toEqual({ ok: false, error: '文件大小超过 2MB 限制' });
  expect(await Common.readPathFile(join(folder, 'none'))).toMatchObject({
    ok: false,
    error: `文件或目录不存在（${join(folder, 'none')}）`,
  });
});
