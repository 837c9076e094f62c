import { FileConnection } from '../file_thread/connection';
import { type CommandLimits, type CommandResult, runCommand } from './command';
import { logInBy } from './connection';
import type { SshConnectOptions } from './options';

/** A login that no page shows, for one piece of work with as many commands as that takes. */
export class ServerLogin {
  private readonly closing = new AbortController();
  private readonly running = new Set<Promise<unknown>>();

  private constructor(private readonly connection: FileConnection) {}

  /** The signal ends the login at any time, with whatever it is at. */
  static async open(options: SshConnectOptions, signal: AbortSignal): Promise<ServerLogin> {
    const opening = new AbortController();
    const cancel = () => opening.abort(signal.reason);
    signal.addEventListener('abort', cancel);
    if (signal.aborted) cancel();
    try {
      const connection = await logInBy(FileConnection, options, opening.signal);
      const login = new ServerLogin(connection);
      signal.addEventListener('abort', () => void login.close(), { signal: connection.ended });
      return login;
    } finally {
      signal.removeEventListener('abort', cancel);
    }
  }

  async run(command: string, { signal, ...limits }: CommandLimits = {}): Promise<CommandResult> {
    const stop = AbortSignal.any([this.closing.signal, ...(signal ? [signal] : [])]);
    const running = runCommand(this.connection.client, command, { ...limits, signal: stop });
    this.running.add(running);
    try {
      return await running;
    } finally {
      this.running.delete(running);
    }
  }

  /** What still runs is killed first. Closing twice is harmless. */
  async close(): Promise<void> {
    this.closing.abort();
    await Promise.allSettled(this.running);
    this.connection.close();
  }
}
