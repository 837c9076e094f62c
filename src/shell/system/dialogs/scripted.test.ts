/*
 * Tests the scripted dialogs without showing any. The macOS script really runs, in a fresh context
 * with a fake application that records each call. The PowerShell script is only inspected as text,
 * since `run` returns a fixed answer.
 */
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { type RunTool, ToolError } from '../tools';
import { macosDialogs, windowsDialogs } from './scripted';

test("macOS shows the system's own dialogs and takes a cancelled one for a no", async () => {
  const shown: [name: string, ...args: unknown[]][] = [];
  const answers: Record<string, unknown> = {
    chooseFile: ['/a b', '/c'],
    chooseFileName: '/d',
  };
  // Every property is a function that records its name and arguments, then returns the prepared
  // answer. `displayDialog` has none, and the script ignores its result.
  const app = new Proxy<Record<string, unknown>>(
    {},
    {
      get:
        (_, name: string) =>
        (...args: unknown[]) => {
          shown.push([name, ...args]);
          return answers[name];
        },
      set: () => true,
    },
  );
  const run: RunTool = async (command, args) => {
    expect([command, ...args.slice(0, 3)]).toEqual(['/usr/bin/osascript', '-l', 'JavaScript', '-e']);
    // `osascript` hands the arguments after the script to `run` as a list. With `Path` as
    // `String`, locations can be compared as plain text.
    const context = { Application: { currentApplication: () => app }, Path: String, request: [args[4]] };
    return runInNewContext(`${args[3]}; run(request)`, context);
  };
  const dialogs = macosDialogs(run);
  // The quote mark would end a string literal if the text were pasted into the script.
  await dialogs.tell({ title: 'T', text: '"; quit', button: '确定' });
  const filters = [{ name: 'JSON', extensions: ['json'] }];
  expect(await dialogs.open({ title: 'T', several: true, filters, startFolder: '/.ssh' }, '')).toEqual([
    '/a b',
    '/c',
  ]);
  expect(await dialogs.save({ defaultPath: '/x/y.json' }, '')).toEqual(['/d']);
  expect(shown).toEqual([
    ['displayDialog', '"; quit', { withTitle: 'T', buttons: ['确定'], defaultButton: 1, withIcon: 'stop' }],
    [
      'chooseFile',
      { withPrompt: 'T', defaultLocation: '/.ssh', multipleSelectionsAllowed: true, ofType: ['json'] },
    ],
    ['chooseFileName', { defaultLocation: '/x', defaultName: 'y.json' }],
  ]);
  // The program exists but failed, which is how a cancelled dialog looks.
  const cancelled = macosDialogs(() => Promise.reject(new ToolError('User canceled.', false)));
  expect(await cancelled.open({ title: 'T' }, '')).toEqual([]);
});

test("Windows runs the system's own PowerShell, with the request as data", async () => {
  const calls: string[][] = [];
  const run: RunTool = async (command, args) => {
    calls.push([command, ...args]);
    return '["C:\\\\a"]';
  };
  // The leading quote would end the literal after `$data =` if the name stood there unencoded.
  const name = "'; Remove-Item C:\\ -Recurse #";
  expect(await windowsDialogs(run, 'C:\\Windows').save({ defaultPath: name }, '')).toEqual(['C:\\a']);
  const [command, script = ''] = [calls[0]?.[0], calls[0]?.at(-1)];
  expect(command).toBe('C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe');
  expect(script).not.toContain('Remove-Item');
  const data = /\$data = '([^']*)'/.exec(script)?.[1] ?? '';
  expect(JSON.parse(Buffer.from(data, 'base64').toString())).toEqual({ kind: 'save', defaultPath: name });
  // `run` answers every call, so this rejection can only come from the step before it, which looks
  // for PowerShell under the given root.
  await expect(windowsDialogs(run, 'D:\\evil').tell({ title: '', text: '', button: '' })).rejects.toThrow();
});
