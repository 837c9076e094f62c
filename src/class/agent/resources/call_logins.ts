import type { FtpAccess } from '../../../types/saved_ftp';
import type { HostAccess } from '../../../types/saved_host';
import { type FtpClient, logInToFtp } from '../../ftp/client';
import { AgentCancelled } from '../cancellation';
import { HostLogin } from './host_login';
import type { ResourceScope } from './operations';

/**
 * What one tool call has logged in to: each host once, however much the call does there. All of it ends with the call,
 * or with its signal.
 */
export class CallLogins {
  /** Nothing may go on after it. */
  readonly signal: AbortSignal;
  private readonly closing = new AbortController();
  private readonly hosts = new Map<string, HostLogin>();
  private readonly sites = new Map<string, Promise<FtpClient>>();

  constructor(
    callSignal: AbortSignal,
    private readonly waiting: ResourceScope['waiting'],
  ) {
    this.signal = AbortSignal.any([callSignal, this.closing.signal]);
  }

  /** Logs in when something is asked of it. */
  host(id: string, access: HostAccess): HostLogin {
    const login = this.hosts.get(id) ?? new HostLogin(access, this.signal, this.waiting);
    this.hosts.set(id, login);
    return login;
  }

  site(id: string, access: FtpAccess): Promise<FtpClient> {
    const login = this.sites.get(id) ?? logInToFtp(access, this.signal, this.waiting);
    this.sites.set(id, login);
    return login;
  }

  /** Fails when the call has ended or was stopped. */
  assertOpen(): void {
    if (this.signal.aborted) throw new AgentCancelled('资源操作已取消');
  }

  /** What still runs is killed first. */
  async close(): Promise<void> {
    this.closing.abort();
    await Promise.all([...this.hosts.values()].map((login) => login.close()));
  }
}
