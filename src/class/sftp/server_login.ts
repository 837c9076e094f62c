import { anySignal } from '../../common/any_signal';
import {
  beginCommand,
  type CommandLimits,
  type CommandNews,
  type CommandResult,
  outputOf,
  runCommand,
  runToEnd,
  waitForCommand,
} from '../server/command';
import { type OnLasting, type ServerClient, WorkConnection } from '../server/connection';
import type { OnServer, OpenServer } from '../server/open_server';
import { RemoteFiles } from '../server/remote_files';
import { logInBy } from '../ssh/connection';
import { placeOf, type SshConnectOptions } from '../ssh/options';
import { tidyServer } from './tidy_server';

/** A login that no page shows, for one piece of work with as many commands and files as that takes. */
export class ServerLogin {
  private readonly closing = new AbortController();
  private readonly running = new Set<Promise<unknown>>();
  private files: Promise<RemoteFiles> | undefined;
  private hasLongCommands = false;

  private constructor(
    private readonly connection: WorkConnection,
    private readonly place: string,
    private readonly asRoot: boolean,
  ) {}

  /**
   * Logs in. With `asRoot`, the files and the commands beside them are those of root. The signal ends the
   * login at any time: its commands are killed, and requests for its files fail.
   */
  static async open(
    options: SshConnectOptions,
    signal: AbortSignal,
    asRoot = false,
    onLasting?: OnLasting,
  ): Promise<ServerLogin> {
    const opening = new AbortController();
    const cancel = () => opening.abort(signal.reason);
    signal.addEventListener('abort', cancel);
    if (signal.aborted) cancel();
    try {
      const connection = await logInBy(WorkConnection, options, opening.signal);
      if (onLasting) connection.client.onLasting = onLasting;
      const login = new ServerLogin(connection, placeOf(options), asRoot);
      const end = () => void login.close().then(() => connection.destroy());
      signal.addEventListener('abort', end, { signal: connection.ended });
      return login;
    } finally {
      signal.removeEventListener('abort', cancel);
    }
  }

  /** The login was closed, or the server has gone. */
  get hasEnded(): boolean {
    return this.closing.signal.aborted || this.connection.ended.aborted;
  }

  async run(command: string, { signal, ...limits }: CommandLimits = {}): Promise<CommandResult> {
    using stop = anySignal(this.closing.signal, signal);
    return await this.untilEnd(stop, (client) =>
      runCommand(client, command, { asRoot: this.asRoot, ...limits, signal: stop }),
    );
  }

  /** See `beginCommand` in `server/command`. */
  async begin(id: string, command: string, { signal, ...limits }: CommandLimits): Promise<CommandNews> {
    using stop = anySignal(this.closing.signal, signal);
    this.hasLongCommands = true;
    return await this.untilEnd(stop, (client) =>
      beginCommand(client, id, command, { ...limits, signal: stop }),
    );
  }

  async waitFor(id: string, limitMs: number, signal: AbortSignal): Promise<CommandNews> {
    using stop = anySignal(this.closing.signal, signal);
    return await this.untilEnd(stop, (client) => waitForCommand(client, id, limitMs, stop));
  }

  /** See `runToEnd` in `server/command`. */
  async runToEnd(script: string, signal?: AbortSignal): Promise<number> {
    using stop = anySignal(this.closing.signal, signal);
    return await this.untilEnd(stop, (client) => runToEnd(client, script, stop));
  }

  private async untilEnd<T>(stop: AbortSignal, run: (client: ServerClient) => Promise<T>): Promise<T> {
    // Where the connection has ended by itself, its reason comes ahead of any command's.
    if (!stop.aborted) this.connection.ended.throwIfAborted();
    const running = run(this.connection.client);
    this.running.add(running);
    try {
      return await running;
    } finally {
      this.running.delete(running);
    }
  }

  /** Runs the operations on files, such as `readText`, and whatever else can be done with their requests. */
  readonly onServer: OnServer = async (work) => {
    this.files ??= this.openFiles().catch((error) => {
      // Files that the server refuses now may be opened later.
      this.files = undefined;
      throw error;
    });
    return work(await this.files, this.server);
  };

  get server(): OpenServer {
    return {
      place: this.place,
      run: async (command, limits) => outputOf(await this.run(command, limits)),
      runToEnd: (script) => this.runToEnd(script),
    };
  }

  /** Kills what still runs, and ends the login. Closing twice is harmless. */
  async close(): Promise<void> {
    this.closing.abort();
    await Promise.allSettled(this.running);
    await this.endLongCommands(true);
    this.connection.close();
  }

  /** Ends the login once its long commands have come to their end. */
  async leave(): Promise<void> {
    await this.endLongCommands(false);
    await this.close();
  }

  private async endLongCommands(kills: boolean): Promise<void> {
    if (!this.hasLongCommands || this.connection.ended.aborted) return;
    // If the connection ends meanwhile, there is nobody to wait for.
    await this.connection.client.call('endCommands', [kills]).catch(() => {});
  }

  private async openFiles(): Promise<RemoteFiles> {
    const { client } = this.connection;
    // Nobody is told when the files close, since the next request then fails.
    await client.openFiles(() => {}, this.asRoot);
    const files = new RemoteFiles(client);
    void tidyServer(files, this.server);
    return files;
  }
}
