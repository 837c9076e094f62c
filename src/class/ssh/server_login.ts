import { FileConnection } from '../file_thread/connection';
import { endpointOf, type OnServer } from '../sftp/open_server';
import { RemoteFiles } from '../sftp/remote_files';
import { type CommandLimits, type CommandResult, outputOf, runCommand } from './command';
import { logInBy } from './connection';
import type { SshConnectOptions } from './options';

/** A login that no page shows, for one piece of work with as many commands and files as that takes. */
export class ServerLogin {
  private readonly closing = new AbortController();
  private readonly running = new Set<Promise<unknown>>();
  private files: Promise<RemoteFiles> | undefined;

  private constructor(
    private readonly connection: FileConnection,
    private readonly endpoint: string,
  ) {}

  /** The signal ends the login at any time: its commands are killed, and whatever its files wait for fails. */
  static async open(options: SshConnectOptions, signal: AbortSignal): Promise<ServerLogin> {
    const opening = new AbortController();
    const cancel = () => opening.abort(signal.reason);
    signal.addEventListener('abort', cancel);
    if (signal.aborted) cancel();
    try {
      const connection = await logInBy(FileConnection, options, opening.signal);
      const login = new ServerLogin(connection, endpointOf(options.host, options.port, options.username));
      const end = () => void login.close().then(() => connection.destroy());
      signal.addEventListener('abort', end, { signal: connection.ended });
      return login;
    } finally {
      signal.removeEventListener('abort', cancel);
    }
  }

  async run(command: string, { signal, ...limits }: CommandLimits = {}): Promise<CommandResult> {
    const stop = AbortSignal.any([this.closing.signal, ...(signal ? [signal] : [])]);
    // Why it has ended by itself, ahead of any command.
    if (!stop.aborted) this.connection.ended.throwIfAborted();
    const running = runCommand(this.connection.client, command, { ...limits, signal: stop });
    this.running.add(running);
    try {
      return await running;
    } finally {
      this.running.delete(running);
    }
  }

  /** For the operations on files, such as `readText`, and for whatever else their requests can do. */
  readonly onServer: OnServer = async (work) => {
    this.files ??= this.openFiles();
    const run = async (command: string, limits?: CommandLimits) => outputOf(await this.run(command, limits));
    return work(await this.files, { endpoint: this.endpoint, run });
  };

  /** What still runs is killed first. Closing twice is harmless. */
  async close(): Promise<void> {
    this.closing.abort();
    await Promise.allSettled(this.running);
    this.connection.close();
  }

  private async openFiles(): Promise<RemoteFiles> {
    const { client } = this.connection;
    // Whoever asks for something then hears of it.
    await client.openFiles(() => {});
    return new RemoteFiles(client);
  }
}
