/*
 * Cuts the write script off after each of its steps in turn and checks that a rollback still
 * brings back the old text and mode. The script's commands are replaced by `CUT`, which counts a
 * step in the file `steps`, runs the real command and then may end the whole process group. `run`
 * starts a script with or without such a cut, and `look` shows what it has left.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { buildAtomicFileRollbackCommand, buildAtomicFileWriteCommand } from './file_write_script';

const OLD = 'old\n';
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
const { PATH = '' } = process.env;

let folder: string;
let commands: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-cut-'));
  commands = join(folder, 'commands');
  mkdirSync(commands);
  mkdirSync(join(folder, 'files'));
  mkdirSync(join(folder, 'backups'));
  path = join(folder, 'files/text');
  // Just these commands count as steps. A command that the script gains later must be added, or no
  // cut will be tried after it.
  for (const name of [
    'touch',
    'wc',
    'mv',
    'rm',
    'dd',
    'cp',
    'chown',
    'chmod',
    'stat',
    'sha256sum',
    'base64',
    'ls',
  ])
    writeFileSync(join(commands, name), CUT, { mode: 0o755 });
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Replaces a command of the script. Once the chosen step is done, it ends the whole script. A thousand of these run, so
 * none starts a process of its own to count.
 */
const CUT = `#!/bin/sh
PATH=$OWN_PATH
echo >>"$STEPS"
step=0
while read -r _; do step=$((step + 1)); done <"$STEPS"
"\${0##*/}" "$@"
code=$?
[ $step = "$AFTER" ] && kill -s $END -- -$GROUP
exit $code
`;

/**
 * Each step adds one line break, so the length of the file is the number of steps.
 */
const stepsDone = () => readFileSync(join(folder, 'steps'), 'utf8').length;

/** Gives the exit code, once nothing of the script runs any more. */
async function run(command: string, cut?: { after: number; by: NodeJS.Signals }): Promise<number | null> {
  writeFileSync(join(folder, 'steps'), '');
  const env = cut && {
    ...{ PATH: `${commands}:${PATH}`, OWN_PATH: PATH, STEPS: join(folder, 'steps') },
    ...{ AFTER: String(cut.after), END: cut.by.slice(3) },
  };
  // `detached` gives the shell a process group of its own, so the signal sent to `-$GROUP` ends
  // the script and not the test.
  const shell = spawn('sh', { detached: true, env: env ?? { PATH } });
  // The brackets make the shell read the whole script before it runs the first line.
  shell.stdin.end(`export GROUP=$$\n(\n${command}\n)\n`);
  // Unread output could fill the pipe and stall the script.
  shell.stdout.resume();
  shell.stderr.resume();
  // `close` waits until the output pipes are closed, also by children of the shell, while `exit`
  // would come too early. After a signal the code is null.
  return new Promise((ended) => shell.once('close', ended));
}

/**
 * The file itself is subtracted, so 0 means that no backup or temporary file is left.
 */
const look = () => ({
  text: readFileSync(path, 'utf8'),
  mode: statSync(path).mode & 0o777,
  left: ['files', 'backups'].flatMap((name) => readdirSync(join(folder, name))).length - 1,
});

test.each([
  ['SIGKILL', 'longer than before\n'],
  ['SIGKILL', ''],
  ['SIGTERM', 'longer than before\n'],
] as const)('cut off by %s at any moment, a write of %j can be taken back', async (by, text) => {
  for (let after = 1, isCut = true; isCut; after += 1) {
    writeFileSync(path, OLD);
    chmodSync(path, 0o640);
    const backup = join(folder, `backups/${after}`);
    const { change, commandFor } = buildAtomicFileWriteCommand(path, sha256(OLD), text, 'none');
    await run(commandFor(backup), { after, by });
    // If a write takes 20 steps, round 21 runs to its end uncut, is checked like the others, and
    // is the last.
    isCut = stepsDone() >= after;
    const found = look();
    // After a plain request to end, the file holds one of the two texts whole.
    if (by === 'SIGTERM') expect([after, found.text]).toEqual([after, expect.toBeOneOf([OLD, text])]);
    if (by === 'SIGTERM' && found.text === OLD) expect([after, found.left]).toEqual([after, 0]);

    const rollBack = buildAtomicFileRollbackCommand(path, backup, change.appliedSha256, sha256(OLD));
    // The rollback is cut off too, after 1 to 11 steps; with 0 it runs through, as steps count
    // from 1. The second run must succeed in either case, even if the first has already finished
    // the work.
    await run(rollBack, { after: after % 12, by });
    expect([after, await run(rollBack), look()]).toEqual([after, 0, { text: OLD, mode: 0o640, left: 0 }]);
  }
});
