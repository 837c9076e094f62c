import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../../common/errors';
import type { LeftCommand } from '../../server/command';
import { endShellScript, isAtWorkScript } from '../../server/thread/guarded_script';
import type { AgentEventStore } from '../records/event_store';
import { noteLeftCommand } from '../records/left_commands';
import { HostLogin } from './host_login';
import { requireLinuxHost } from './saved_host';

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;
/** For a server that can't be reached. */
const LONGEST_SILENCE_MS = 10 * 60_000;
const ANSWER_LIMIT_MS = 10_000;

/** By run: asks the servers to end what may be ended. */
const endings = new Map<string, Set<() => Promise<void>>>();

/**
 * Asks the server of a command that nobody waits for any more until it is over. `tell` hears that it goes on, and that it
 * doesn't.
 */
export async function followCommand(
  runId: string,
  connectionId: string,
  { shell, asRoot, mayEnd }: LeftCommand,
  tell: (isOver: boolean) => void,
): Promise<void> {
  const host = requireLinuxHost(connectionId, '目标终端不存在', '当前工具只支持 Linux SSH 终端');
  const login = new HostLogin(host);
  const call = { signal: new AbortController().signal };
  const run = (script: string, timeoutMs = ANSWER_LIMIT_MS) => login.run(call, script, { asRoot, timeoutMs });
  const forget = noteLeftCommand(runId, { server: host.name, mayEnd });
  const end = async () => void (await run(endShellScript(shell), 2 * ANSWER_LIMIT_MS));
  const ends = endings.get(runId) ?? new Set();
  if (mayEnd) endings.set(runId, ends.add(end));
  tell(false);
  for (let pauseMs = FIRST_PAUSE_MS, isAtWork = true; isAtWork; ) {
    await wait(pauseMs, undefined, { ref: false });
    const answer = await run(isAtWorkScript(shell)).catch((error) => console.warn(messageOf(error)));
    pauseMs = Math.min(2 * pauseMs, answer ? LONGEST_PAUSE_MS : LONGEST_SILENCE_MS);
    isAtWork = answer?.exitCode !== 1;
  }
  forget();
  ends.delete(end);
  if (ends.size === 0) endings.delete(runId);
  void login.close();
  tell(true);
}

/** Of a run: each may clean up after itself first. */
export async function endLeftCommands(runId: string): Promise<void> {
  await Promise.all([...(endings.get(runId) ?? [])].map((end) => end()));
}

/** The same with a record, by which the program goes on with it when it starts again. */
export function followLeftCommand(
  store: AgentEventStore,
  runId: string,
  connectionId: string,
  command: LeftCommand,
  isKnown = false,
): void {
  const tell = (isOver: boolean) => {
    const run = store.getRun(runId);
    if (!run || (isKnown && !isOver)) return;
    store.append(runId, isOver ? 'command_over' : 'command_left', run.state, { connectionId, ...command });
  };
  followCommand(runId, connectionId, command, tell).catch((error) => console.error(error));
}

/** Of what an earlier process has left at work. */
export function followLeftCommands(store: AgentEventStore): void {
  const runIds = store.listRuns().map(({ id }) => id);
  for (const { runId, payload } of store.listLeftCommands(runIds)) {
    const { connectionId, shell, asRoot, mayEnd } = payload;
    const command = { shell: String(shell), asRoot: asRoot === true, mayEnd: mayEnd === true };
    followLeftCommand(store, runId, String(connectionId), command, true);
  }
}
