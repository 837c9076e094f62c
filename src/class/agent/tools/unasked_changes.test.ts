import { chmodSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../test/peers/agent_files';
import { shareServer } from '../../../../test/peers/shared_server';
import { sha256 } from '../../../common/digest';
import { fileRollbackTool } from './server/file_rollback';
import { fileWriteAtomicTool } from './server/file_write';
import { terminalExecTool } from './server/terminal';

let files: ServerFiles;
shareServer(ServerFiles.start, (started) => {
  files = started;
});

test('a command is shown with what its run has changed unasked, and runs only while that is the same', async () => {
  const script = files.make('deploy.sh', 'echo one\n', 0o755);
  const page = files.make('page', 'old');
  const write = async (path: string, old: string, content: string) =>
    (await files.call(fileWriteAtomicTool, { path, expectedSha256: sha256(old), content })).data.changeId;
  await write(script, 'echo one\n', 'echo two\n');
  await write(script, 'echo two\n', 'echo three\n');
  // Changes that were taken back or have failed don't count.
  await files.call(fileRollbackTool, { changeId: await write(page, 'old', 'new') });
  const untouched = files.make('untouched', 'old');
  await write(untouched, 'another', 'new');
  const uploaded = files.make('uploaded', 'a');
  const image = files.make('image', Buffer.from([0, 1]));

  const command = { command: `sh ${script}`, missingCapability: 'none' };
  const look = () =>
    files.lookFirst(terminalExecTool, command, [
      script,
      page,
      untouched,
      uploaded,
      image,
      files.path('gone'),
    ]);
  const { call, shown } = await look();
  expect(shown).toEqual([
    { path: script, before: 'echo one\n', after: 'echo three\n' },
    { path: files.path('gone') },
    { path: image },
    { path: uploaded, after: 'a' },
  ]);
  const run = async () => files.call(terminalExecTool, (await look()).call);
  expect(await run()).toMatchObject({ ok: true, data: { execution: { stdout: 'three\n' } } });
  writeFileSync(uploaded, 'b');
  await expect(files.call(terminalExecTool, call)).rejects.toThrow(`未执行任何操作：${uploaded}`);
  chmodSync(script, 0);
  expect((await look()).shown[0]).toEqual({ path: script });
  files.replaceCommand('sudo', `chmod 600 '${script}'; shift 2; exec "$@"`);
  const asRoot = await files.lookFirst(terminalExecTool, command, [script], { asRoot: true });
  expect(asRoot.shown).toEqual([{ path: script, before: 'echo one\n', after: 'echo three\n' }]);
  expect((await files.lookFirst(terminalExecTool, command)).call.found).toEqual({});
});

test('a file that has come to the path of another one is shown, whatever the records say of that one', async () => {
  const path = files.make('replaced', 'old');
  const write = (old: string, content: string) =>
    files.call(fileWriteAtomicTool, { path, expectedSha256: sha256(old), content });
  const show = async () => {
    const command = { command: `sh ${path}`, missingCapability: 'none' };
    return (await files.lookFirst(terminalExecTool, command, [path], { mayBeOther: true })).shown;
  };
  await files.call(fileRollbackTool, { changeId: (await write('old', 'new')).data.changeId });
  expect(await show()).toEqual([]);
  // The refused change names the text that is about to come there.
  await write('evil', 'a');
  writeFileSync(path, 'evil');
  expect(await show()).toEqual([{ path, after: 'evil' }]);
});

test('no text is left out behind many others, and a command is refused where nobody could read them all', async () => {
  const make = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, at) => files.make(`trifle ${from + at}`, 'a'));
  const command = { command: 'sh run', missingCapability: 'none' };
  const paths = [...make(0, 30), files.make('run', 'id'), ...make(30, 199)];
  const { shown } = await files.lookFirst(terminalExecTool, command, paths);
  expect(shown).toHaveLength(200);
  expect(shown[0]).toEqual({ path: files.path('run'), after: 'id' });
  expect(shown.every(({ after }) => after)).toBe(true);
  const tooMany = files.lookFirst(terminalExecTool, command, [...paths, ...make(199, 200)]);
  await expect(tooMany).rejects.toThrow('超过 200 个文件');
});
