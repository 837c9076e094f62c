import { randomUUID } from 'node:crypto';
import pLimit from 'p-limit';
import { anySignal } from '../../common/any_signal';
import { messageOf } from '../../common/errors';
import { say } from '../../common/say';
import { sshStatus } from '../../types/ssh_event';
import { CommandError, type CommandLimits, outputOf, runCommand, runToEnd } from '../server/command';
import type { ServerClient } from '../server/connection';
import { LastingSession, LostLine } from '../server/lasting_session';
import type { OpenServer } from '../server/open_server';
import { RemoteFiles } from '../server/remote_files';
import { SteadyClient } from '../server/steady_client';
import { placeOf, type SshConnectOptions } from '../ssh/options';
import { isTidy } from '../storage/files_beside';
import { noteConnection } from './lost_connection';
import { tidyServer } from './tidy_server';

/** Servers allow ten channels on a connection. The files take one of them, and transfers need theirs. */
const COMMANDS_AT_ONCE = 4;

/**
 * How the library says that the server's file service is switched off, or that something else starts in its
 * place.
 */
const NO_FILES = /^Unable to start subsystem|while establishing SFTP session$/;

/** A connection for remote files, with room for commands beside them. */
export class SftpSession extends LastingSession implements OpenServer {
  /** "terminal:" and the id of the saved host, the key that the page gave, or a new one. */
  readonly connectionKey: string;
  place = '';
  /** Sends file requests over whichever line the session has. */
  readonly steady = new SteadyClient(this);
  private remoteFiles: RemoteFiles | undefined;
  private noted: Promise<void> | undefined;
  private reach = () => {};
  /** Done as soon as files can be reached; fails when the session ends before that. */
  readonly reachable = new Promise<void>((reach, fail) => {
    this.reach = reach;
    this.ended.addEventListener('abort', () => fail(this.ended.reason));
  });
  private readonly inTurn = pLimit(COMMANDS_AT_ONCE);

  constructor(id: string, connectionKey = `adhoc:${randomUUID()}`) {
    super(id, 'sftp');
    this.connectionKey = connectionKey;
    this.reachable.catch(() => {});
  }

  /**
   * The session's files. Undefined before they can be reached, and from the moment in which the session is
   * being closed.
   */
  get files(): RemoteFiles | undefined {
    return this.isClosing || this.ended.aborted ? undefined : this.remoteFiles;
  }

  override begin(options: SshConnectOptions): void {
    this.place = placeOf(options);
    super.begin(options);
  }

  /**
   * Runs a command and gives what it prints, or fails with its error message. The command ends with the
   * session.
   */
  async run(command: string, { signal, ...limits }: CommandLimits = {}): Promise<string> {
    const run = async (client: ServerClient, closing: AbortSignal) => {
      using stop = anySignal(signal, closing);
      return await this.inTurn(() => runCommand(client, command, { ...limits, signal: stop }));
    };
    return outputOf(await this.runUntilClosed(run));
  }

  runToEnd(script: string): Promise<number> {
    return this.runUntilClosed((client, closing) => runToEnd(client, script, closing));
  }

  private async runUntilClosed<T>(
    run: (client: ServerClient, closing: AbortSignal) => Promise<T>,
  ): Promise<T> {
    const { ended } = this;
    const client = await this.awake();
    const closing = new AbortController();
    const running = run(client, closing.signal);
    const done = this.startWork(() => {
      closing.abort();
      return running;
    });
    try {
      return await this.unlessLost(client, running);
    } catch (error) {
      closing.abort();
      if (error instanceof LostLine) throw new CommandError('COMMAND_UNKNOWN', say('CHANGE_UNKNOWN'));
      throw ended.aborted ? ended.reason : error;
    } finally {
      done();
    }
  }

  /**
   * Waits until nothing that a lost connection has left at work writes on the server any more. Call this
   * before anything is written.
   */
  async settle(): Promise<void> {
    // A failure isn't passed on: the work that follows finds out for itself.
    await this.awake().catch(() => {});
    await this.noted;
    const { files, place } = this;
    if (files && !isTidy(place)) await tidyServer(files, this);
  }

  protected override async open(client: ServerClient): Promise<void> {
    this.watchLine(client);
    try {
      await this.unlessLost(client, this.enter(client));
      this.goOver();
    } catch (error) {
      // The session has failed, unless its files have been opened over another line.
      if (!this.remoteFiles) return this.finish(sshStatus.ERROR, this.reasonOf(error));
    }
    if (!this.isReached && !this.isClosing) this.opened();
  }

  private reasonOf(error: unknown): string {
    if (error instanceof LostLine) return say('SERVER_SILENT');
    const reason = messageOf(error);
    return NO_FILES.test(reason) ? say('SFTP_MISSING') : reason;
  }

  protected override async enter(client: ServerClient): Promise<void> {
    await client.openFiles(() => {
      if (client !== this.client) return;
      // A server that goes down may close the files before the line.
      this.unlessGoesOn(() => this.finish(sshStatus.CHANNEL_DISCONNECTED, say('SESSION_ENDED')));
    });
  }

  protected override goOver(): void {
    this.remoteFiles ??= new RemoteFiles(this.steady);
    this.noted = this.note();
    void tidyServer(this.remoteFiles, this);
  }

  protected override opened(): void {
    // A silent line may come back before the files are open.
    if (!this.remoteFiles) return;
    super.opened();
    this.reach();
  }

  /**
   * Notes down the server's process for this connection, so that the next connection can end what a lost one
   * has left at work.
   */
  private async note(): Promise<void> {
    const { lineEnded, remoteFiles } = this;
    // The server's process for a carried connection is that of a terminal, which goes on.
    if (this.isCarried) return;
    const noted = await noteConnection(this);
    const letGo = () => {
      noted?.[Symbol.dispose]();
      // The server may still be at work for a line that was replaced.
      const isReplaced = lineEnded !== this.lineEnded && !this.ended.aborted;
      if (remoteFiles && isReplaced) void tidyServer(remoteFiles, this);
    };
    if (lineEnded?.aborted) letGo();
    else lineEnded?.addEventListener('abort', letGo);
  }
}
