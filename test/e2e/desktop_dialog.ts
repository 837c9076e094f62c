import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { Display } from './program';

/**
 * The environment of a program on a desktop whose file dialogs answer by themselves, with what the script writes. The
 * folder holds what plays them.
 */
export function answerFileDialogs(folder: string, script: string): Record<string, string> {
  writeFileSync(join(folder, 'zenity'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return { PATH: `${folder}:${process.env.PATH}`, DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' };
}

/** Waits for a dialog of another program with this title and does to it what `xdotool` is told, which closes it. */
export async function answerDialog(
  display: Display,
  title: string,
  action: string,
  prepare: () => Promise<unknown> = async () => {},
): Promise<void> {
  const find = () =>
    display.run('xdotool', 'search', '--onlyvisible', '--name', `^${title}$`).catch(() => '');
  await expect.poll(find).not.toBe('');
  const dialog = (await find()).split('\n').at(-1) ?? '';
  await display.run('xdotool', 'windowactivate', '--sync', dialog);
  await prepare();
  // On a busy machine a dialog is seen before it takes a key or a click, which then has to come once more.
  const isClosed = async () => {
    await display.run('xdotool', ...action.replace('WINDOW', dialog).split(' ')).catch(() => {});
    await display.run('xdotool', 'sleep', '0.3');
    return !(await find()).split('\n').includes(dialog);
  };
  await expect.poll(isClosed).toBe(true);
}
