import type { HostAccess } from '../../../types/saved_host';
import type { LeftCommand } from '../../server/command';
import { followLeftCommand, isFollowed, showLeftCommand, storeCommand } from './follow_command';
import { HostLogin } from './host_login';

interface CommandAtWork {
  connectionId: string;
  command: LeftCommand;
  /** Once its run has ended, it is shown there. */
  forget?: () => void;
}

/**
 * The hosts that a run is logged in to, each from the first call on until the run has ended: a login takes longer than most
 * commands. It also is the way back when a change has shut out everybody who isn't logged in yet.
 */
export class RunLogins {
  private readonly hosts = new Map<string, HostLogin>();
  /** By host and shell: what goes on should the program end, or the run. */
  private readonly atWork = new Map<string, CommandAtWork>();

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
    const onLasting = (command: LeftCommand, isOver: boolean) => this.hear(connectionId, command, isOver);
    const login = new HostLogin(access, asRoot, this.runId ? onLasting : undefined);
    this.hosts.set(key, login);
    return login;
  }

  private hear(connectionId: string, command: LeftCommand, isOver: boolean): void {
    const key = `${connectionId} ${command.shell}`;
    this.atWork.get(key)?.forget?.();
    if (isOver) this.atWork.delete(key);
    else this.atWork.set(key, { connectionId, command });
    storeCommand(this.runId, isOver ? 'command_over' : 'command_begun', { connectionId, ...command });
  }

  /** What still runs is killed first. */
  async close(): Promise<void> {
    await Promise.all([...this.hosts.values()].map((login) => login.close()));
  }

  /** The same once the commands have ended that may take long. */
  async leave(): Promise<void> {
    const { runId } = this;
    for (const left of this.atWork.values()) {
      const { connectionId, command } = left;
      if (isFollowed(runId, connectionId, command)) continue;
      left.forget = showLeftCommand(runId, connectionId, command);
      storeCommand(runId, 'command_left', { connectionId, ...command });
    }
    await Promise.all([...this.hosts.values()].map((login) => login.leave()));
    // Nobody has heard the end of these: their line was cut.
    for (const { connectionId, command, forget } of this.atWork.values()) {
      forget?.();
      followLeftCommand(runId, connectionId, command, 'command_left');
    }
    this.atWork.clear();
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
