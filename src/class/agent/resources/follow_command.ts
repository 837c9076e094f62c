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

/** The server tells at once when it is over, and in any case after so long: a line can have died meanwhile. */
const WAIT_S = 60;
const ANSWER_LIMIT_MS = 10_000;
/** After each failure twice as long, for a server that can't be reached. */
const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 10 * 60_000;

/** By run: asks the servers to end what may be ended. */
const endings = new Map<string, Set<() => Promise<void>>>();

const requireHost = (connectionId: string) =>
  requireLinuxHost(connectionId, say('AGENT_HOST_GONE'), say('AGENT_LINUX_ONLY'));

const WHOEVER_WAITS = { signal: new AbortController().signal };

/** With its run, and the way to end it. Gives the way to take it out again. */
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
 * Has the server tell when a command is over that nobody waits for any more. `tell` hears that it goes on, and that it
 * doesn't. Unless it is known to be at work, nothing is said before the server has been asked.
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

/** Of a run: each may clean up after itself first. */
export async function endLeftCommands(runId: string): Promise<void> {
  await Promise.all([...(endings.get(runId) ?? [])].map((end) => end()));
}

/** In the run's record, from its beginning on: should the program be killed, the next one asks the server for it. */
export const storeCommand = (
  runId: string,
  type: 'command_begun' | 'command_left' | 'command_over',
  command: LeftCommand & { connectionId: string },
): void => agentStore().note(runId, type, command);

/** Both the call that has lost a command and the end of its run ask for it. */
const followed = new Set<string>();
const keyOf = (runId: string, connectionId: string, { shell }: LeftCommand) =>
  `${runId} ${connectionId} ${shell}`;

export const isFollowed = (...command: Parameters<typeof keyOf>): boolean => followed.has(keyOf(...command));

/** The same with a record, by which the program goes on with it when it starts again. `known` is what that says already. */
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

/** Of what an earlier process has begun. */
export function followLeftCommands(store: AgentEventStore): void {
  for (const { runId, type, payload } of store.listOpenCommands()) {
    const { connectionId, shell, asRoot, mayEnd } = payload;
    const command = { shell: String(shell), asRoot: asRoot === true, mayEnd: mayEnd === true };
    followLeftCommand(runId, String(connectionId), command, type);
  }
}
