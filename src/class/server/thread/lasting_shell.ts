import { randomUUID } from 'node:crypto';
import type { Client, ClientChannel } from 'ssh2';
import { bytesOfText } from '../../../common/byte_names';
import { CommandError } from '../command';
import { shellFor } from './guarded_script';
import { notRun } from './running_command';

/**
 * Changes to small files that follow each other within this time use the same shell. After it the shell makes
 * room for others.
 */
const IDLE_MS = 5000;

interface Running {
  succeed(exitCode: number): void;
  fail(error: Error): void;
}

/**
 * One `sh` for scripts that would leave damage in the middle, such as those that write into an existing file.
 * Each comes to its end once it has begun, whatever becomes of the connection, and none waits for another.
 */
export class LastingShell {
  /** The shell takes no more scripts. */
  isOver = false;
  private readonly running = new Map<string, Running>();
  private readonly channel: Promise<ClientChannel>;
  private idle: NodeJS.Timeout | undefined;

  constructor(client: Client, asRoot: boolean) {
    this.channel = new Promise((resolve, reject) => {
      client.exec(shellFor(asRoot), (error, channel) => {
        if (error) return reject(error);
        this.follow(channel);
        resolve(channel);
      });
    });
    this.channel.catch((error) => this.end(notRun(error.message)));
  }

  /** Gives the exit code. What the script prints goes nowhere. */
  async run(script: string): Promise<number> {
    clearTimeout(this.idle);
    const id = randomUUID();
    const ended = new Promise<number>((succeed, fail) => this.running.set(id, { succeed, fail }));
    // The whole is one command, so that nothing runs when only half of it arrives.
    const job = `{ (\n${script}\n) </dev/null >/dev/null 2>&1\nprintf '%s %s\\n' ${id} $?; } &\n`;
    this.channel.then((channel) => channel.write(bytesOfText(job))).catch(() => {});
    try {
      return await ended;
    } finally {
      this.running.delete(id);
      if (this.running.size === 0) this.idle = setTimeout(() => this.close(), IDLE_MS).unref();
    }
  }

  private follow(channel: ClientChannel): void {
    const mark = randomUUID();
    let hasBegun = false;
    let text = '';
    channel.on('data', (block: Buffer) => {
      const lines = (text + block.toString('latin1')).split('\n');
      text = lines.pop() ?? '';
      for (const line of lines) {
        // Start files of a login may print something first.
        hasBegun ||= line.endsWith(mark);
        const [id = '', exitCode] = line.split(' ');
        this.running.get(id)?.succeed(Number(exitCode));
      }
    });
    channel.stderr.resume();
    // The close event that follows an error ends the shell.
    channel.on('error', () => {});
    channel.on('close', (exitCode?: number | null) => {
      // When the line was cut, nobody knows what the server has read.
      const isRefused = typeof exitCode === 'number' && !hasBegun;
      this.end(new CommandError(isRefused ? 'COMMAND_NOT_RUN' : 'COMMAND_UNKNOWN'));
    });
    // The scripts ignore hang-ups, since the next connection hangs up all that this one leaves.
    channel.write(`trap '' HUP\nprintf '%s\\n' ${mark}\n`);
  }

  private end(why: CommandError): void {
    this.isOver = true;
    for (const { fail } of this.running.values()) fail(why);
  }

  private close(): void {
    this.isOver = true;
    this.channel.then((channel) => channel.end()).catch(() => {});
  }
}
