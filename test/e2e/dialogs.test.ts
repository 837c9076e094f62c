/*
 * Checks message and file dialogs in three settings: dialog programs of a plain desktop, a file
 * portal played on a test bus, and the running program. The session bus address picks the way:
 * with none that answers, the programs on `PATH` have to do, and with the test bus the portal
 * comes first. A dialog is opened without awaiting it, answered from outside and awaited only
 * then, since waiting first would block the test for good.
 */
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { systemDialogs } from '../../src/shell/system/dialogs';
import { type SessionBus, startFilePortal, startSessionBus } from '../peers/session_bus';
import { answerDialog } from './desktop_dialog';
import { label } from './label';
import { type Display, openDisplay, startProgram } from './program';

let display: Display;
let session: SessionBus;
const folder = mkdtempSync(join(tmpdir(), 'kv-dialogs-'));
beforeAll(async () => {
  display = await openDisplay();
  session = await startSessionBus();
  writeFileSync(join(folder, 'hosts 列表.json'), '{}');
});
afterAll(() => {
  session.close();
  display.close();
});
// The tests change `PATH` and the bus address of their own process, which must not leak into the
// next one.
afterEach(() => vi.unstubAllEnvs());

/** The button at the lower right of a file dialog. */
const CLICK_OK = 'mousemove --window WINDOW 862 572 click 1';

test('the dialog programs of a plain desktop give what was chosen, and nothing when it was not', async () => {
  vi.stubEnv('DISPLAY', display.name);
  const tools = join(folder, 'tools');
  mkdirSync(tools);
  symlinkSync('/usr/bin/yad', join(tools, 'yad'));
  vi.stubEnv('PATH', tools);
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere');
  const dialogs = systemDialogs();
  const file = join(folder, 'hosts 列表.json');

  const told = dialogs.tell({ title: '磁盘已满', text: '<b>不是标记</b>', button: '确定' });
  await answerDialog(display, '磁盘已满', 'key Return');
  await told;

  const filters = [{ name: 'JSON 文件', extensions: ['json'] }];
  const saved = dialogs.save({ title: '导出', defaultPath: join(folder, '新 文件.json'), filters }, '');
  await answerDialog(display, label('word.export'), CLICK_OK);
  expect(await saved).toEqual([join(folder, '新 文件.json')]);

  const opened = dialogs.open({ title: '选择文件', filters, several: true }, '');
  // Whole, since the dialog completes a name only when it gets round to it.
  await display.run('sh', '-c', `printf %s "${file}" | xclip -selection clipboard >/dev/null 2>&1`);
  // It fetches what it is to paste, and takes other keys and clicks meanwhile. What it selects can be read.
  const paste = async () => {
    // The slash opens the field for a typed path, and the paste replaces what is in it. The last
    // ctrl+a selects the result, which puts it into the primary selection for `xclip` to read.
    await display.run('xdotool', ...'key slash ctrl+a ctrl+v sleep 0.3 key ctrl+a sleep 0.3'.split(' '));
    return display.run('xclip', '-out', '-selection', 'primary').catch(() => '');
  };
  // The button is clicked only after the whole path has been read back from the field.
  await answerDialog(display, '选择文件', CLICK_OK, () => expect.poll(paste).toBe(file));
  expect(await opened).toEqual([file]);
  const cancelled = dialogs.open({ title: '选择文件夹', folders: true }, '');
  await answerDialog(display, '选择文件夹', 'key Escape');
  expect(await cancelled).toEqual([]);
});

test("the desktop's own file dialogs come first, and one that dies has chosen nothing", async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', session.address);
  // Answers by dialog title: a list of addresses is a choice, an empty list a dialog that was
  // cancelled, and null leaves the request open.
  const choices: Record<string, string[] | null> = {
    选择上传文件: ['file:///tmp/a%20b', 'file:///tmp/%E4%B8%AD', 'file:///tmp/caf%E9'],
    导出: [],
    选择下载位置: null,
  };
  const portal = await startFilePortal(session, (title) => choices[title] ?? null);
  const dialogs = systemDialogs();
  const filters = [{ name: 'SSH 配置文件', extensions: ['conf', '*'] }];
  const open = { title: '选择上传文件', several: true, filters, startFolder: '/tmp' };
  expect(await dialogs.open(open, 'x11:1a')).toEqual(['/tmp/a b', '/tmp/中', '/tmp/caf\udce9']);
  expect(await dialogs.save({ title: '导出', defaultPath: '/tmp/x/主机.json' }, '')).toEqual([]);
  // The extension `conf` becomes the pattern `*.conf`, while `*` stays as it is. The folder is
  // sent as bytes with a closing zero, and a save dialog gets just the last part of the path as
  // its name.
  expect(portal.requests).toMatchObject([
    {
      member: 'OpenFile',
      parent: 'x11:1a',
      options: {
        multiple: true,
        directory: false,
        current_folder: Buffer.from('/tmp\0'),
        filters: [
          [
            'SSH 配置文件',
            [
              [0, '*.conf'],
              [0, '*'],
            ],
          ],
        ],
      },
    },
    { member: 'SaveFile', options: { current_name: '主机.json' } },
  ]);
  const left = dialogs.open({ title: '选择下载位置', folders: true }, '');
  // Two requests were made above. The portal may die only after it has received the third, or the
  // test would not show a dialog cut off while open.
  await expect.poll(() => portal.requests.length).toBe(3);
  portal.die();
  expect(await left).toEqual([]);
});

test('a dialog goes with the page that asked, and with the program', async () => {
  // The display is not the program's own, so a dialog left behind would still be found after the
  // program has ended.
  const program = await startProgram({ display, env: { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' } });
  // The reload takes away the page that waits for this answer, so a failure of the call is
  // ignored.
  void program.page.evaluate(() => window.common.readFile()).catch(() => {});
  const dialog = () =>
    display.run('xdotool', 'search', '--onlyvisible', '--name', '^选择文件$').catch(() => '');
  await expect.poll(dialog).not.toBe('');
  await program.page.reload();
  // The second dialog must be asked for by the new page, so that page has to be up first.
  await program.page.getByRole('navigation').waitFor();
  await expect.poll(dialog).toBe('');
  void program.page.evaluate(() => window.common.readFile()).catch(() => {});
  await expect.poll(dialog).not.toBe('');
  program.process.kill('SIGTERM');
  expect(await program.ended).toBe(0);
  await expect.poll(dialog).toBe('');
  await program.stop();
});
