/*
 * Runs the generated script text in real shells, because `filtered` and `requireCommands` only
 * return source, and compares exit codes and printed lines.
 */
import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { filtered, requireCommands } from './server_script';

test.each([['dash'], ['bash'], ['busybox', 'sh']])(
  'in %s the end of a command counts, not that of its filter',
  (shell, ...args) => {
    const run = (script: string) => {
      // The added `echo on` shows whether the script went on: `echo a; exit 3` ends it with 3, so
      // `on` is missing.
      const { status, stdout } = spawnSync(shell, args, { input: `${script}\necho on`, encoding: 'utf8' });
      return [status, stdout.split('\n').slice(0, -1).join(' ')];
    };
    for (const [command, filter, ...expected] of [
      ['echo a; echo b', 'head -n 5', 0, 'a b on'],
      // The filter has enough and ends the command.
      ['yes', 'head -n 2', 0, 'y y on'],
      ['echo a; exit 3', 'head -n 5', 3, 'a'],
      ['no-such-command', 'head -n 5', 127, ''],
      ['yes', 'no-such-command', 127, ''],
    ] as const)
      expect(run(filtered(command, filter))).toEqual(expected);
    expect(run(requireCommands('sh', 'no-such-command'))).toEqual([69, '']);
  },
);
