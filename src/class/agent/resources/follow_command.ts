import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../../common/errors';
import { say } from '../../../common/say';
import type { LeftCommand } from '../../server/command';
import { endShellScript, IS_OVER, untilOverScript } from '../../server/thread/guarded_script';
import { agentStore } from '../records/agent_store';
import type { AgentEventStore } from '../records/event_store';
import { noteLeftCommand, numberOfLeft } from '../records/left_commands';
import { HostLogin } from './host_login';
import { savedNameOf } from './saved_connections';
import { requireLinuxHost } from './saved_host';

/**
 * The server answers as soon as the command is over, and in any case after this time, since the line may have
 * died meanwhile.
 */
const WAIT_S = 60;
const ANSWER_LIMIT_MS = 10_000;
/** If the server can't be reached, the pause before the next attempt is doubled each time. */
const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 10 * 60_000;

/** For each run, the functions that have servers end those of its commands that may be ended. */
const endings = new Map<string, Set<() => Promise<void>>>();

const requireHost = (connectionId: string) =>
  requireLinuxHost(connectionId, say('AGENT_HOST_GONE'), say('AGENT_LINUX_ONLY'));

const WHOEVER_WAITS = { signal: new AbortController().signal };

/**
 * Shows a command that goes on together with its run, and lets the person end it if it may be ended. The
 * function that it gives takes the command out again.
 */
export function showLeftCommand(
  runId: string,
  connectionId: string,
  { shell, asRoot, mayEnd }: LeftCommand,
  login?: HostLogin,
): () => void {
  const server = savedNameOf({ kind: 'terminal', connectionId }) ?? connectionId;
  const number = numberOfLeft(connectionId, { shell });
  const forget = noteLeftCommand(runId, { server, mayEnd, connectionId, number });
  if (!mayEnd) return forget;
  const end = async () => {
    const limits = { asRoot, timeoutMs: 2 * ANSWER_LIMIT_MS };
    const own = login ?? new HostLogin(requireHost(connectionId));
    try {
      await own.run(WHOEVER_WAITS, endShellScript(shell), limits);
    } finally {
      if (!login) void own.close();
    }
  };
  const ends = endings.get(runId) ?? new Set();
  endings.set(runId, ends.add(end));
  return () => {
    forget();
    ends.delete(end);
    if (ends.size === 0) endings.delete(runId);
  };
}

/**
 * Follows a command that nobody waits for any more until it is over. `tell` gets false when it is known to
 * run, and true when it is over. Without `isKnown`, the server is asked before anything is said.
 */
export async function followCommand(
  runId: string,
  connectionId: string,
  command: LeftCommand,
  tell: (isOver: boolean) => void,
  isKnown = true,
): Promise<void> {
  const host = requireHost(connectionId);
  const { shell, asRoot } = command;
  const login = new HostLogin(host);
  let forget: (() => void) | undefined;
  const note = () => {
    if (forget) return;
    forget = showLeftCommand(runId, connectionId, command, login);
    tell(false);
  };
  if (isKnown) note();
  for (let pauseMs = FIRST_PAUSE_MS; ; ) {
    const seconds = forget ? WAIT_S : 0;
    const limits = { asRoot, timeoutMs: seconds * 1000 + ANSWER_LIMIT_MS };
    const answer = await login
      .run(WHOEVER_WAITS, untilOverScript(shell, seconds), limits)
      .catch((error) => console.warn(messageOf(error)));
    if (answer?.exitCode === IS_OVER) break;
    if (answer?.exitCode === 0) {
      pauseMs = FIRST_PAUSE_MS;
      note();
      continue;
    }
    await wait(pauseMs, undefined, { ref: false });
    pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS);
  }
  forget?.();
  void login.close();
  tell(true);
}

/** Ends the commands that a run has left on servers. Each may clean up after itself first. */
export async function endLeftCommands(runId: string): Promise<void> {
  await Promise.all([...(endings.get(runId) ?? [])].map((end) => end()));
}

/**
 * Writes a command into the record of its run, from its beginning on. If this program is killed, it asks the
 * server about the command after its next start.
 */
export const storeCommand = (
  runId: string,
  type: 'command_begun' | 'command_left' | 'command_over',
  command: LeftCommand & { connectionId: string },
): void => agentStore().note(runId, type, command);

/**
 * The commands that are being followed. Both the call that has lost a command and the end of its run ask for
 * that.
 */
const followed = new Set<string>();
const keyOf = (runId: string, connectionId: string, { shell }: LeftCommand) =>
  `${runId} ${connectionId} ${shell}`;

export const isFollowed = (...command: Parameters<typeof keyOf>): boolean => followed.has(keyOf(...command));

/**
 * The same, but with a record, by which the program goes on following the command when it starts again.
 * `known` is the last entry of that record.
 */
export function followLeftCommand(
  runId: string,
  connectionId: string,
  command: LeftCommand,
  known?: 'command_begun' | 'command_left',
): void {
  if (isFollowed(runId, connectionId, command)) return;
  followed.add(keyOf(runId, connectionId, command));
  const tell = (isOver: boolean) => {
    const type = isOver ? 'command_over' : 'command_left';
    if (type !== known) storeCommand(runId, type, { connectionId, ...command });
  };
  followCommand(runId, connectionId, command, tell, known !== 'command_begun').catch((error) =>
    console.error(error),
  );
}

/** Follows the commands that an earlier process of this program has begun. */
export function followLeftCommands(store: AgentEventStore): void {
  for (const { runId, type, payload } of store.listOpenCommands()) {
    const { connectionId, shell, asRoot, mayEnd } = payload;
    const command = { shell: String(shell), asRoot: asRoot === true, mayEnd: mayEnd === true };
    followLeftCommand(runId, String(connectionId), command, type);
  }
}
