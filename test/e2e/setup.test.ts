/*
 * Runs small pieces of code that import the project's scripts, each in a Node process of its own,
 * and watches them from outside by their output, their exit code and the list of processes. This
 * way a script can be killed without harm to the test.
 */
import { execFileSync, spawn } from 'node:child_process';
import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import { until } from '../peers/until';

const scripts = resolve(import.meta.dirname, '../../scripts');

/** Runs a few lines as one of the scripts would. */
function runScript(lines: string) {
  const program = spawn(process.execPath, ['--input-type=module', '-e', lines]);
  let said = '';
  program.stdout.on('data', (text) => {
    said += text;
  });
  // A function, because the text goes on growing after the return.
  return { program, said: () => said };
}

test('of two starts at once one waits, says for what, and goes on when the other is killed', async () => {
  const work = (what: string, then: string) =>
    runScript(`import { inTurn } from '${scripts}/turn.mjs';
      await inTurn('${what}', async () => { console.log('begun'); ${then} });`);
  // The timer keeps the process alive; a pending promise alone would let Node exit.
  const first = work('it waters the plants', 'await new Promise(() => setInterval(() => {}, 1000));');
  await until(() => expect(first.said()).toBe('begun\n'));
  const second = work('it rests', '');
  await until(() => expect(second.said()).toContain('waits for it: it waters the plants'));
  expect(second.said()).not.toContain('begun');
  // SIGKILL leaves the first no chance to clean up, so the second must notice the end by itself.
  first.program.kill('SIGKILL');
  await until(() => expect(second.said()).toContain('begun'));
  await until(() => expect(second.program.exitCode).toBe(0));
});

test.each(['SIGINT', 'SIGKILL'] as const)(
  '%s ends the set-up with all that it has started',
  async (signal) => {
    // Nobody else sleeps for so long.
    const seconds = String(100_000 + process.pid);
    // Compares whole lines, so the shell, whose arguments merely contain the same text, is not
    // counted.
    const sleepers = () => {
      const all = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split('\n');
      return all.filter((line) => line === `sleep ${seconds}`).length;
    };
    // An ignored signal stays ignored in children, so SIGTERM ends neither the shell nor its two
    // sleeps.
    const { program } = runScript(`import { run } from '${scripts}/commands.mjs';
    await run('sh', ['-c', 'trap "" TERM; sleep ${seconds} & sleep ${seconds}']);`);
    await until(() => expect(sleepers()).toBe(2));
    program.kill(signal);
    await until(() => expect(sleepers()).toBe(0));
  },
);
