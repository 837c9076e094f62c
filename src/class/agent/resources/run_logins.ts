import type { HostAccess } from '../../../types/saved_host';
import type { LeftCommand } from '../../server/command';
import { followLeftCommand, storeCommand } from './follow_command';
import { HostLogin } from './host_login';

/**
 * The hosts that a run is logged in to, each from the first call on until the run has ended: a login takes longer than most
 * commands. It also is the way back when a change has shut out everybody who isn't logged in yet.
 */
export class RunLogins {
  private readonly hosts = new Map<string, HostLogin>();
  /** By host and shell: what goes on should the program end, or the run. */
  private readonly atWork = new Map<string, { connectionId: string; command: LeftCommand }>();

  constructor(private readonly runId = '') {}

  /** Logs in when something is asked of it. One whose saved host was changed since is closed. */
  host(id: string, access: HostAccess): HostLogin {
    return this.login(id, id, access, false);
  }

  /** The files of root need a way of their own. */
  filesOfRoot(id: string, access: HostAccess): HostLogin {
    return this.login(`root ${id}`, id, access, true);
  }

  private login(key: string, connectionId: string, access: HostAccess, asRoot: boolean): HostLogin {
    const known = this.hosts.get(key);
    if (known?.isFor(access)) return known;
    void known?.close();
    const { runId } = this;
    const onLasting = (command: LeftCommand, isOver: boolean) => {
      const key = `${connectionId} ${command.shell}`;
      // Whoever follows it since tells of its end.
      if (isOver && !this.atWork.delete(key)) return;
      if (!isOver) this.atWork.set(key, { connectionId, command });
      storeCommand(runId, isOver ? 'command_over' : 'command_begun', { connectionId, ...command });
    };
    const login = new HostLogin(access, asRoot, runId ? onLasting : undefined);
    this.hosts.set(key, login);
    return login;
  }

  /** What still runs is killed first. */
  async close(): Promise<void> {
    await Promise.all([...this.hosts.values()].map((login) => login.close()));
  }

  /** The same once the commands have ended that may take long. */
  async leave(): Promise<void> {
    for (const { connectionId, command } of this.atWork.values())
      followLeftCommand(this.runId, connectionId, command, 'command_begun');
    this.atWork.clear();
    await Promise.all([...this.hosts.values()].map((login) => login.leave()));
  }
}

const runs = new Map<string, RunLogins>();

export function loginsOfRun(runId: string): RunLogins {
  const logins = runs.get(runId) ?? new RunLogins(runId);
  runs.set(runId, logins);
  return logins;
}

/** For a run that has ended. Only where the person has stopped it, commands that still run are killed. */
export async function logOutRun(runId: string, isStopped: boolean): Promise<void> {
  const logins = runs.get(runId);
  runs.delete(runId);
  await (isStopped ? logins?.close() : logins?.leave());
}
