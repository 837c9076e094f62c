import type { Client, ClientChannel } from 'ssh2';
import { sendToPage } from '../../common/common';
import { say } from '../../common/say';
import type { ShellActivity } from '../../types/shell_activity';
import { type SshEvent, type SshStatusEvent, sshStatus } from '../../types/ssh_event';
import { RecentOutput } from '../page_document/recent_output';
import type { ConnectionError } from './client';
import { SshConnection } from './connection';
import { doubtLines, Heartbeat, type Patience } from './heartbeat';
import { OPENING_LIMIT_MS, placeOf, type SshConnectOptions } from './options';
import { ServerSession } from './session';
import { SharedLogin } from './shared_login';
import { findShellActivity } from './shell_activity';
import { ShellOutput } from './shell_output';
import { ShellRequest } from './shell_request';
import { handshakeTrace } from './trace';
import { WeakEncryption } from './weak_encryption';

const BEFORE_SHELL: Patience = { answered: 3000, silent: OPENING_LIMIT_MS };

/** A shell on a server, with a pseudo-terminal. */
export class TerminalSession extends ServerSession<Client> {
  /** Null until the shell is open. */
  private shell: ClientChannel | null = null;
  private output: ShellOutput | null = null;
  private request: ShellRequest | undefined;
  private readonly weakness = new WeakEncryption();
  private heartbeat: Heartbeat | undefined;
  private heartbeatMs = 0;
  private readonly recent = new RecentOutput();
  private size = { rows: 24, cols: 80 };
  private status: SshStatusEvent | undefined;
  /** No page shows the terminal for now. */
  private isLeft = false;
  private place = '';
  private shared: SharedLogin | undefined;
  private noteShell = () => {};

  constructor(id: string) {
    super(id, 'ssh', SshConnection);
  }

  /** The page is also told the steps of the handshake. */
  override begin(options: SshConnectOptions): void {
    const request = new ShellRequest(options);
    this.request = request;
    this.place = placeOf(options);
    const tell = handshakeTrace((line) => this.send('debug', `${line}\r\n`));
    const trace = (line: string) => {
      request.readStep(line);
      this.weakness.readStep(line);
      tell(line);
    };
    this.heartbeatMs = options.keepaliveIntervalMs;
    const heard = () => {
      this.heartbeat?.hear();
      if (!this.shell) this.heartbeat?.expect();
    };
    const isSilent = () => this.heartbeat?.isSilent ?? false;
    super.begin({ ...options, keepaliveIntervalMs: 0, trace, heard, isSilent });
  }

  /**
   * Drops the text while the shell is not open, and on a dead line: it would arrive later, when something
   * else may wait for input.
   */
  write(text: string): void {
    if (!this.shell?.writable || this.heartbeat?.isSilent) return;
    this.shell.write(text);
    this.heartbeat?.expect();
  }

  /** Gives false while the shell is not open. */
  resize(rows: number, cols: number, width: number, height: number): boolean {
    // The library takes the height before the width.
    this.shell?.setWindow(rows, cols, height, width);
    this.size = { rows, cols };
    return this.shell !== null;
  }

  /** The page has gone. The shell goes on, and its output no longer waits for the page to show it. */
  leave(): void {
    this.isLeft = true;
    this.output?.acknowledge(Number.POSITIVE_INFINITY);
  }

  /** Another page shows the terminal, which may have ended meanwhile. */
  show(): void {
    this.isLeft = false;
    const { id, recent, size, status } = this;
    sendToPage('ssh', { termId: id, type: 'replay', message: recent.read(), ...size });
    if (status) sendToPage('ssh', status);
  }

  /** The handshake has neither failed nor led to a shell yet. */
  get isConnecting(): boolean {
    return this.shell === null && !this.ended.aborted;
  }

  /** What runs in the shell; null when nobody can say. */
  async findActivity(): Promise<ShellActivity | null> {
    const nothing = { isIdle: false, programs: [], takesLinesAsText: false };
    if (!this.shell || this.ended.aborted) return nothing;
    const { client } = this;
    if (!client || !this.request?.takesCommands || this.heartbeat?.isSilent) return null;
    const activity = await findShellActivity(client);
    // When the shell was closed meanwhile, the question was cut short.
    return this.ended.aborted ? nothing : activity;
  }

  /** The page has shown so many more characters of the shell's output. */
  acknowledgeOutput(characters: number): void {
    this.output?.acknowledge(characters);
  }

  override disconnect(): void {
    super.disconnect();
    this.shell?.close();
  }

  /**
   * The files, monitor and agent of this server may still work over the connection, which then ends after
   * them.
   */
  protected override cutConnection(): void {
    const cut = () => {
      this.heartbeat?.stop();
      super.cutConnection();
    };
    if (this.shared) this.shared.leave(cut);
    else cut();
  }

  protected override open(client: Client): void {
    const shellIsOpen = new Promise<void>((opened) => {
      this.noteShell = opened;
    });
    const asked = () => this.heartbeat?.expect();
    if (this.hasAnswered) this.shared = new SharedLogin(this.place, client, shellIsOpen, asked);
    this.watchLine(client, BEFORE_SHELL).expect();
    void this.request?.send(client, this.ended, (error, shell, warning) => {
      this.noteShell();
      if (this.ended.aborted) return;
      if (error) return this.finish(sshStatus.ERROR, error.message);
      this.shell = shell;
      this.output = new ShellOutput(shell, (text) => this.print(text));
      // A key that is pressed while the server closes the channel causes an error. The close event that
      // follows handles it.
      shell.on('error', () => {});
      // A shell that somebody leaves reports an exit code; one that a restart of the server kills doesn't.
      let hasExited = false;
      shell.on('exit', (code: number | null) => {
        hasExited = typeof code === 'number';
      });
      shell.on('close', () => {
        const status = hasExited ? sshStatus.CHANNEL_DISCONNECTED : sshStatus.DISCONNECTED;
        this.finish(status, say('SESSION_ENDED'));
      });
      this.watchLine(client);
      this.opened();
      for (const line of [this.weakness.warning(this.hostKey), warning]) if (line) this.print(`${line}\r\n`);
    });
  }

  private watchLine(client: Client, patience?: Patience): Heartbeat {
    this.heartbeat?.stop();
    this.heartbeat = new Heartbeat(
      client,
      this.heartbeatMs,
      (isSilent) => this.tellSilence(isSilent),
      patience,
      this.place,
    );
    return this.heartbeat;
  }

  private tellSilence(isSilent: boolean): void {
    if (this.shared) this.shared.silent = isSilent;
    // The other terminals' lines are checked at once, so that a person who turns to one finds its state told
    // there.
    if (isSilent) doubtLines();
    // Without a shell nothing is lost by ending the session, and a new login may find another way.
    if (!this.shell) this.finish(sshStatus.ERROR, say('HOST_SILENT'), 'client-timeout');
    else if (isSilent) this.sendStatus(sshStatus.SILENT, 'No answer');
    else this.opened();
  }

  /** The shell's last output is handed on before the end is told. */
  protected override lose(error: ConnectionError | null): void {
    if (this.output) this.output.whenDrained(() => super.lose(error));
    else super.lose(error);
  }

  protected override tell(event: SshStatusEvent): void {
    this.status = event;
    if (!this.isLeft) super.tell(event);
  }

  private print(text: string): void {
    this.recent.add(text);
    if (this.isLeft) this.output?.acknowledge(text.length);
    else this.send('data', text);
  }

  private send(type: 'data' | 'debug', message: string): void {
    if (!this.ended.aborted) sendToPage('ssh', { termId: this.id, type, message } satisfies SshEvent);
  }
}
