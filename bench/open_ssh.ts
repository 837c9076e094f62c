import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { UnixTerminal } from '../src/class/local_terminal/pty/unix_terminal';
import { PROMPT, type SshServer } from '../test/peers/sshd';

/** For whoever comes to this server, and to no other. */
export const argumentsFor = (server: SshServer) => [
  ...['-F', 'none', '-i', server.privateKeyFile],
  ...['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=ERROR'].flatMap((one) => [
    '-o',
    one,
  ]),
];

/** OpenSSH's own client in a pseudo-terminal that is only read: what a terminal can at best be as fast as. */
export class OpenSshClient {
  private text = '';
  private found: { wanted: string; done: () => void } | undefined;
  private readonly terminal: UnixTerminal;

  constructor(server: SshServer) {
    this.terminal = new UnixTerminal(
      {
        executable: '/usr/bin/ssh',
        args: [...argumentsFor(server), '-p', String(server.port), `${server.user}@${server.host}`],
        environment: { PATH: '/usr/bin:/bin', TERM: 'xterm-256color' },
        ...{ directory: '/', rows: 24, cols: 80 },
      },
      { onData: (text) => this.read(text), onExit() {}, onError() {} },
    );
  }

  /** Sends a text and gives the time until the answer has come. */
  async time(sent: string, answer: string): Promise<number> {
    const start = performance.now();
    const answered = this.until(answer);
    this.terminal.write(sent);
    await answered;
    return performance.now() - start;
  }

  untilPrompt(): Promise<void> {
    return this.until(PROMPT);
  }

  close(): void {
    this.terminal.hangUp();
  }

  private until(wanted: string): Promise<void> {
    this.text = '';
    return new Promise((done) => {
      this.found = { wanted, done };
    });
  }

  private read(text: string): void {
    this.text = this.text.slice(-PROMPT.length) + text;
    if (this.found && this.text.includes(this.found.wanted)) this.found.done();
  }
}

/** The one for files, in a session that stays open. */
export class OpenSftpClient {
  private commands = 0;
  private readonly client: ChildProcessWithoutNullStreams;

  constructor(server: SshServer) {
    const address = `${server.user}@${server.host}`;
    const inBatch = ['-q', '-b', '-', '-P', String(server.port)];
    this.client = spawn('sftp', [...argumentsFor(server), ...inBatch, address]);
  }

  /** Gives the time that a command takes. Its end shows in the answer to the next one. */
  async time(command: string): Promise<number> {
    const start = performance.now();
    const end = `end ${this.commands++}\n`;
    const ended = new Promise<void>((done) => {
      const read = (text: Buffer) => {
        if (!text.includes(end)) return;
        this.client.stdout.off('data', read);
        done();
      };
      this.client.stdout.on('data', read);
    });
    this.client.stdin.write(`${command}\n!echo ${end}`);
    await ended;
    return performance.now() - start;
  }

  close(): void {
    this.client.kill();
  }
}
