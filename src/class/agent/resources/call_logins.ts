import { setMaxListeners } from 'node:events';
import { anySignal } from '../../../common/any_signal';
import { say } from '../../../common/say';
import type { FtpAccess } from '../../../types/saved_ftp';
import type { HostAccess } from '../../../types/saved_host';
import { type FtpClient, logInToFtp } from '../../ftp/client';
import type { CommandLimits, CommandResult } from '../../server/command';
import type { OnServer } from '../../server/open_server';
import { AgentCancelled } from '../cancellation';
import type { LastingResult } from './host_login';
import type { ResourceScope } from './operations';
import { loginsOfRun, RunLogins } from './run_logins';

export type CallOfRun = Pick<ResourceScope, 'signal' | 'waiting' | 'runId' | 'asRoot'>;

interface CalledHost {
  run(command: string, options?: CommandLimits): Promise<CommandResult>;
  begin(command: string, options: CommandLimits): Promise<LastingResult>;
  waitFor(running: number, limitMs: number): Promise<LastingResult>;
  onServer: OnServer;
}

/**
 * The logins that one tool call works with. All that it does there ends with the call, or with its signal.
 * The hosts stay logged in for the next call, unless the call belongs to no run.
 */
export class CallLogins {
  /** Fires when the call is stopped or has ended. Nothing may go on after that. */
  readonly signal: AbortSignal;
  private readonly closing = new AbortController();
  private readonly own = new RunLogins();
  private readonly shared: RunLogins;
  readonly asRoot: boolean;
  private readonly waiting: ResourceScope['waiting'];
  private readonly running = new Set<Promise<unknown>>();
  private readonly sites = new Map<string, Promise<FtpClient>>();

  constructor({ signal, waiting, runId, asRoot = false }: CallOfRun) {
    this.asRoot = asRoot;
    this.signal = anySignal(signal, this.closing.signal);
    // Each request that is under way has a listener of its own, so there may be any number of them.
    setMaxListeners(0, this.signal);
    this.waiting = waiting;
    this.shared = runId ? loginsOfRun(runId) : this.own;
  }

  host(id: string, access: HostAccess): CalledHost {
    const host = this.shared.host(id, access);
    const { signal, waiting, asRoot } = this;
    const files = () => (asRoot ? this.shared.filesOfRoot(id, access) : host);
    const call = { signal, waiting };
    return {
      run: (command, options) => this.untilEnd(host.run(call, command, { asRoot, ...options })),
      begin: (command, options) => this.untilEnd(host.begin(call, command, { asRoot, ...options })),
      waitFor: (running, limitMs) => this.untilEnd(host.waitFor(call, running, limitMs)),
      onServer: (work) => this.untilEnd(files().onServer(call)(work)),
    };
  }

  site(id: string, access: FtpAccess): Promise<FtpClient> {
    const login = this.sites.get(id) ?? logInToFtp(access, this.signal, this.waiting);
    this.sites.set(id, login);
    return login;
  }

  /** Fails when the call has ended or was stopped. */
  assertOpen(): void {
    if (this.signal.aborted) throw new AgentCancelled(say('AGENT_RESOURCES_CANCELLED'));
  }

  /** Ends whatever still runs before it logs out. */
  async close(): Promise<void> {
    this.closing.abort();
    await Promise.allSettled(this.running);
    await this.own.close();
  }

  private untilEnd<T>(work: Promise<T>): Promise<T> {
    this.running.add(work);
    return work.finally(() => this.running.delete(work));
  }
}
