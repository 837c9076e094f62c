import type { HostAccess } from '../../../types/saved_host';
import type { LeftCommand } from '../../server/command';
import { followLeftCommand, isFollowed, showLeftCommand, storeCommand } from './follow_command';
import { HostLogin } from './host_login';

interface CommandAtWork {
  connectionId: string;
  command: LeftCommand;
  /** Once the run has ended, the command is shown with it. This takes it out again. */
  forget?: () => void;
}

/**
 * The hosts that a run is logged in to, each from the first call on until the run has ended: a login takes
 * longer than most commands. An open login also is the way back when a change has shut out everybody else.
 */
export class RunLogins {
  private readonly hosts = new Map<string, HostLogin>();
  /** The long commands, by host and shell. They go on if the run or the program ends. */
  private readonly atWork = new Map<string, CommandAtWork>();

  constructor(private readonly runId = '') {}

  /**
   * The login to a host, which is made with the first request. If the saved host has changed since, the old
   * login is closed.
   */
  host(id: string, access: HostAccess): HostLogin {
    return this.login(id, id, access, false);
  }

  /** Working with files as root takes a login of its own. */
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

  /** Kills whatever still runs, then logs out everywhere. */
  async close(): Promise<void> {
    await Promise.all([...this.hosts.values()].map((login) => login.close()));
  }

  /** Logs out everywhere once the long commands have ended. */
  async leave(): Promise<void> {
    const { runId } = this;
    for (const left of this.atWork.values()) {
      const { connectionId, command } = left;
      if (isFollowed(runId, connectionId, command)) continue;
      left.forget = showLeftCommand(runId, connectionId, command);
      storeCommand(runId, 'command_left', { connectionId, ...command });
    }
    await Promise.all([...this.hosts.values()].map((login) => login.leave()));
    // The line to these commands was cut, so nobody has heard of their end.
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

/**
 * Logs out a run that has ended. Commands that still run are killed only if the person has stopped the run.
 */
export async function logOutRun(runId: string, isStopped: boolean): Promise<void> {
  const logins = runs.get(runId);
  runs.delete(runId);
  await (isStopped ? logins?.close() : logins?.leave());
}
