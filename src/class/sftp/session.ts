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

/** What the library says of a server that has them switched off, or starts something else in their place. */
const NO_FILES = /^Unable to start subsystem|while establishing SFTP session$/;

/** A connection for remote files, with room for commands beside them. */
export class SftpSession extends LastingSession implements OpenServer {
  /** "terminal:" and the id of the saved host, whatever key the page gave, or one of its own. */
  readonly connectionKey: string;
  place = '';
  /** For whoever looks at files over whatever line there is. */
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

  /** Undefined before the session stands, and from the moment in which it is being closed. */
  get files(): RemoteFiles | undefined {
    return this.isClosing || this.ended.aborted ? undefined : this.remoteFiles;
  }

  override begin(options: SshConnectOptions): void {
    this.place = placeOf(options);
    super.begin(options);
  }

  /** Gives what a command prints, and fails with what it complains about. It ends with the session. */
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

  /** Belongs before anything is written: done once nothing that a lost connection has left writes there any more. */
  async settle(): Promise<void> {
    // Whoever then moves something finds out for himself.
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
      // Unless they have been opened over another line.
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
      if (client === this.client) this.finish(sshStatus.CHANNEL_DISCONNECTED, say('SESSION_ENDED'));
    });
  }

  protected override goOver(): void {
    this.remoteFiles ??= new RemoteFiles(this.steady);
    this.noted = this.note();
    void tidyServer(this.remoteFiles, this);
  }

  protected override opened(): void {
    // The line may come back ahead of them.
    if (!this.remoteFiles) return;
    super.opened();
    this.reach();
  }

  /** What this connection leaves at work, should it be lost, is known to the next one. */
  private async note(): Promise<void> {
    const { lineEnded, remoteFiles } = this;
    // The server's process for it is that of a terminal, which goes on.
    if (this.isCarried) return;
    const noted = await noteConnection(this);
    const letGo = () => {
      noted?.[Symbol.dispose]();
      // For a line that was replaced the server may still be at work.
      const isReplaced = lineEnded !== this.lineEnded && !this.ended.aborted;
      if (remoteFiles && isReplaced) void tidyServer(remoteFiles, this);
    };
    if (lineEnded?.aborted) letGo();
    else lineEnded?.addEventListener('abort', letGo);
  }
}
