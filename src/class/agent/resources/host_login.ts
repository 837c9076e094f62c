import { Refusal } from '../../../common/errors';
import type { HostAccess } from '../../../types/saved_host';
import { UntrustedHostKeyError } from '../../host_key/verify';
import { CommandError, type CommandOptions, type CommandResult } from '../../ssh/command';
import { buildSshConnectConfig } from '../../ssh/prepare';
import { ServerLogin } from '../../ssh/server_login';

/** A host with one login for all that is asked of it, or more where the server lets each do only one thing at a time. */
export class HostLogin {
  private readonly logins: Promise<ServerLogin>[] = [];

  /** The signal ends all of it. */
  constructor(
    private readonly access: HostAccess,
    private readonly signal: AbortSignal,
  ) {}

  run(command: string, options: CommandOptions): Promise<CommandResult> {
    return this.withRoom((login) => login.run(command, options));
  }

  async close(): Promise<void> {
    await Promise.allSettled(this.logins.map(async (login) => (await login).close()));
  }

  /** Asks the next login where the server has refused to begin. Whatever has begun is never asked for twice. */
  private async withRoom<T>(begin: (login: ServerLogin) => Promise<T>): Promise<T> {
    for (let at = 0; ; at += 1) {
      const isNew = at === this.logins.length;
      if (isNew) this.logins.push(this.logIn());
      const login = await (this.logins[at] as Promise<ServerLogin>);
      try {
        return await begin(login);
      } catch (error) {
        const isRefused = error instanceof CommandError && error.code === 'COMMAND_NOT_RUN';
        if (isNew || !isRefused) throw error;
      }
    }
  }

  private async logIn(): Promise<ServerLogin> {
    try {
      return await ServerLogin.open(await buildSshConnectConfig(this.access, this.signal), this.signal);
    } catch (error) {
      const isUnknown = error instanceof Refusal && error.cause instanceof UntrustedHostKeyError;
      // Nobody is there who could be asked.
      throw isUnknown
        ? new Refusal(`${error.message}。请先在终端中连接一次该服务器，确认其主机密钥。`)
        : error;
    }
  }
}
