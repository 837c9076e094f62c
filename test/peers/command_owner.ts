/** Runs one command as the agent does, and tells how it ended: to be started as another user, or to be killed. */
import { tmpdir } from 'node:os';
import { UnfinishedNativeRun } from '../../src/class/agent/machine/commands/native_run';
import { runLocalNativeProcess } from '../../src/class/agent/machine/commands/native_runner';

const [script = '', timeoutMs] = process.argv.slice(2);
const say = (text: string) => process.stdout.write(`${text}\n`);

void main();

async function main(): Promise<void> {
  try {
    const { status, exitCode } = await runLocalNativeProcess({
      executable: '/bin/sh',
      args: ['-c', script],
      cwd: tmpdir(),
      environment: { PATH: '/usr/bin:/bin' },
      signal: new AbortController().signal,
      assertCurrent: () => undefined,
      timeoutMs: Number(timeoutMs),
      maxOutputChars: 1000,
      onOutput: (_, text) => void process.stdout.write(text),
    });
    say(`${status} ${exitCode}`);
  } catch (error) {
    if (!(error instanceof UnfinishedNativeRun)) throw error;
    say('unknown');
    // Nobody has to stay open for it, but we want to hear of it.
    const open = setInterval(() => undefined, 1000);
    await error.gone;
    clearInterval(open);
    say('gone');
  }
}
