import { UnixTerminal } from '../src/class/local_terminal/pty/unix_terminal';
import { PROMPT, type SshServer } from '../test/peers/sshd';

/** OpenSSH's own client in a pseudo-terminal that is only read: what a terminal can at best be as fast as. */
export class OpenSshClient {
  private text = '';
  private found: { wanted: string; done: () => void } | undefined;
  private readonly terminal: UnixTerminal;

  constructor(server: SshServer) {
    const options = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=ERROR'];
    const args = ['-F', 'none', '-i', server.privateKeyFile, '-p', String(server.port)];
    this.terminal = new UnixTerminal(
      {
        executable: '/usr/bin/ssh',
        args: [...args, ...options.flatMap((one) => ['-o', one]), `${server.user}@${server.host}`],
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
