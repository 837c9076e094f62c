import type { Duplex } from 'node:stream';
import type { Client, ClientChannel, SFTPWrapper } from 'ssh2';
import { sendToPage } from '../../common/common';
import { messageOf } from '../../common/errors';
import { type SshEvent, type SshStatus, type SshStatusEvent, sshStatus } from '../../types/ssh_event';
import { type CommandResult, runOnce } from './command';
import { SshConnection } from './connection';
import { Countdown } from './countdown';
import type { SshConnectOptions } from './options';
import { ShellOutput } from './shell_output';
import { handshakeTrace } from './trace';

/** Whether the owner of the session still wants it, now that it is open. */
type Accept = () => boolean;
type Channel = 'ssh' | 'sftp' | 'monitoring';

const JUMP_LIMIT_MS = 10_000;

/**
 * One session with a server: a connection, perhaps its way through a jump host, and one channel. It serves
 * once. After its end nothing that arrives late from the network sends an event or leaves a channel open.
 */
export class SshClient {
  /** The shell's channel, once it is open. */
  stream: ClientChannel | null = null;
  sftp: SFTPWrapper | null = null;
  private connection: SshConnection | null = null;
  private jump: SshConnection | null = null;
  private output: ShellOutput | null = null;
  private readonly end = new AbortController();

  constructor(readonly id: string) {
    if (!id) throw new Error('终端ID不能为空');
  }

  /** For commands beside the session's own channel. */
  get conn(): Client | null {
    return this.connection?.client ?? null;
  }

  get closed(): boolean {
    return this.end.signal.aborted;
  }

  /** Refuses a closed client, and releases the way to the server that was opened for it. */
  assertOpen(options: SshConnectOptions): void {
    if (!this.closed) return;
    options.transport?.destroy();
    throw new Error('SSH 连接已取消');
  }

  /**
   * Begins a terminal session and returns at once; what becomes of it arrives as events. `onEnd` is called
   * when it ends by itself, never after `disconnect`.
   */
  createShell(options: SshConnectOptions, accept: Accept, onEnd: () => void): void {
    const trace = handshakeTrace((line) => this.sendToShell('debug', `${line}\r\n`));
    this.connect('ssh', { ...options, trace }, onEnd, (conn, finish) => {
      conn.shell({ term: 'xterm-256color' }, (error, channel) => {
        if (this.closed) return void channel?.close();
        if (error) return finish(sshStatus.ERROR, error.message);
        this.stream = channel;
        this.output = new ShellOutput(channel, (text) => this.sendToShell('data', text));
        // A key pressed while the server closes the channel fails, and says so by the close that follows.
        channel.on('error', () => {});
        channel.on('close', () => finish(sshStatus.CHANNEL_DISCONNECTED, 'Channel disconnected'));
        if (accept()) this.sendStatus('ssh', sshStatus.CONNECTED, 'Connected');
        else this.disconnect();
      });
    });
  }

  createSftp(options: SshConnectOptions, accept: Accept, onEnd: () => void): void {
    this.connect('sftp', options, onEnd, (conn, finish) => {
      conn.sftp((error, sftp) => {
        if (this.closed) return void sftp?.end();
        if (error) return finish(sshStatus.ERROR, error.message);
        this.sftp = sftp;
        if (!accept()) {
          this.sftp = null;
          sftp.end();
          return this.disconnect();
        }
        sftp.on('close', () => finish(sshStatus.CHANNEL_DISCONNECTED, 'Channel disconnected'));
        this.sendStatus('sftp', sshStatus.CONNECTED, 'Connected');
      });
    });
  }

  /** A connection without a channel: its owner runs commands on `conn`. */
  createMonitoring(options: SshConnectOptions, accept: Accept, onEnd: () => void): void {
    this.connect('monitoring', options, onEnd, () => {
      if (accept()) this.sendStatus('monitoring', sshStatus.CONNECTED, 'Connected');
      else this.disconnect();
    });
  }

  /** Drops the text while the shell is not open. */
  write(text: string): void {
    if (this.stream?.writable) this.stream.write(text);
  }

  /** False while the shell is not open. */
  resize(rows: number, cols: number, width: number, height: number): boolean {
    // The library takes the height first.
    this.stream?.setWindow(rows, cols, height, width);
    return this.stream !== null;
  }

  /** The page has shown so many more characters of the shell's output. */
  acknowledgeOutput(characters: number): void {
    this.output?.acknowledge(characters);
  }

  /** Runs one command on a connection of its own, without events. */
  async exec(
    options: SshConnectOptions,
    command: string,
    signal?: AbortSignal,
    timeoutMs = 30_000,
    maxOutputChars = 65_536,
  ): Promise<CommandResult> {
    if (this.connection) throw new Error('不可重复创建链接');
    const stop = signal ? AbortSignal.any([signal, this.end.signal]) : this.end.signal;
    return runOnce(options, command, { signal: stop, timeoutMs, maxOutputChars });
  }

  /** Opens a channel through a jump host, to be the transport of this client's connection. */
  createJumpConn(options: SshConnectOptions, dstIP: string, dstPort: number): Promise<Duplex> {
    this.assertOpen(options);
    // A second call opens the way again after the first one broke.
    this.jump?.destroy();
    return new Promise((resolve, reject) => {
      const cancel = () => settle(new Error('SSH 跳板连接已取消'));
      const jump = new SshConnection(
        { ...options, handshakeLimitMs: 0 },
        {
          ready: () =>
            jump.client.forwardOut('127.0.0.1', 0, dstIP, dstPort, (error, channel) => {
              if (settled) channel?.close();
              else settle(error, channel);
            }),
          ended: (error) => {
            // Or a person would look for the mistake at the host behind it.
            if (error) error.message = `SSH 跳板连接失败: ${error.message}`;
            settle(error ?? new Error('SSH 跳板连接已关闭'));
          },
          asking: (open) => (open ? limit.pause() : limit.resume()),
        },
      );
      this.jump = jump;
      const limit = new Countdown(JUMP_LIMIT_MS, () => settle(new Error('SSH 跳板连接超时')));
      this.end.signal.addEventListener('abort', cancel);

      let settled = false;
      const settle = (error: Error | undefined, channel?: Duplex) => {
        if (settled) return;
        settled = true;
        limit.stop();
        this.end.signal.removeEventListener('abort', cancel);
        if (channel) return resolve(channel);
        jump.destroy();
        reject(error);
      };
    });
  }

  /** One login, to see whether it works. */
  async test(options: SshConnectOptions): Promise<string> {
    let connection: SshConnection | undefined;
    try {
      await new Promise<void>((ready, fail) => {
        const ended = (error: Error | null) => fail(error ?? new Error('Connection closed'));
        connection = new SshConnection(options, { ready, ended });
      });
      return '连接成功';
    } catch (error) {
      throw new Error(`连接失败: ${messageOf(error)}`);
    } finally {
      connection?.close();
    }
  }

  /** Closes everything at once and without an event. Closing twice is harmless. */
  disconnect(): void {
    if (this.closed) return;
    // Whatever is called back while the rest closes must find the client closed.
    this.end.abort();
    this.stream?.close();
    this.connection?.destroy();
    this.jump?.destroy();
  }

  private connect(
    channel: Channel,
    options: SshConnectOptions,
    onEnd: () => void,
    onReady: (conn: Client, finish: Finish) => void,
  ): void {
    this.assertOpen(options);
    if (this.connection) throw new Error('不可重复创建链接');
    const finish: Finish = (status, message, level) => {
      if (this.closed) return;
      this.sendStatus(channel, status, message, level);
      this.disconnect();
      onEnd();
    };
    let ready = false;
    const connection = new SshConnection(options, {
      ready: () => {
        ready = true;
        onReady(connection.client, finish);
      },
      ended: (error) => {
        // A monitor waits for its connection; one that never stood has failed.
        const closed = channel === 'monitoring' && !ready ? sshStatus.ERROR : sshStatus.DISCONNECTED;
        const report = () =>
          error ? finish(sshStatus.ERROR, error.message, error.level) : finish(closed, 'Connection closed');
        if (this.output) this.output.whenDrained(report);
        else report();
      },
    });
    this.connection = connection;
    this.sendStatus(channel, sshStatus.CONNECTING, 'Connecting...');
  }

  private sendStatus(channel: Channel, status: SshStatus, message: string, level?: string): void {
    const event: SshStatusEvent = { termId: this.id, type: 'status', status, message: `${message}\r\n` };
    if (level !== undefined) event.level = level;
    sendToPage(channel, event);
  }

  private sendToShell(type: 'data' | 'debug', message: string): void {
    if (!this.closed) sendToPage('ssh', { termId: this.id, type, message } satisfies SshEvent);
  }
}

type Finish = (status: SshStatus, message: string, level?: string) => void;
