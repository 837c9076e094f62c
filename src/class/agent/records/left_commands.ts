/** Commands on servers that go on although their run has ended, or no longer waits for them. */
import { setTimeout as wait } from 'node:timers/promises';
import type { AgentLeftCommand } from '../../../types/agent_contract';
import type { LeftCommand } from '../../server/command';

interface NotedCommand extends AgentLeftCommand {
  connectionId: string;
  /** By which a model waits for its end. */
  number: number;
}

const LOOKS_EVERY_MS = 250;

const commands = new Map<string, NotedCommand[]>();
/** By host and shell: one that is noted anew keeps its number. */
const numbers = new Map<string, number>();
let lastNumber = 0;

/** No two commands of this program have the same. */
export function newCommandNumber(): number {
  lastNumber += 1;
  return lastNumber;
}

export function numberOfLeft(connectionId: string, { shell }: Pick<LeftCommand, 'shell'>): number {
  const key = `${connectionId} ${shell}`;
  const number = numbers.get(key) ?? newCommandNumber();
  numbers.set(key, number);
  return number;
}

export const leftCommandsOf = (runId: string): readonly NotedCommand[] => commands.get(runId) ?? [];

/** Gives the way to take it out again. */
export function noteLeftCommand(runId: string, command: NotedCommand): () => void {
  commands.set(runId, [...leftCommandsOf(runId), command]);
  return () => {
    const others = leftCommandsOf(runId).filter((one) => one !== command);
    if (others.length > 0) commands.set(runId, others);
    else commands.delete(runId);
  };
}

/** Whether it still runs after so long; undefined for a number that none of them has. Whoever follows it takes it out. */
export async function waitForLeft(
  connectionId: string,
  number: number,
  limitMs: number,
  signal: AbortSignal,
): Promise<boolean | undefined> {
  const isAtWork = () =>
    [...commands.values()].flat().some((one) => one.number === number && one.connectionId === connectionId);
  if (!isAtWork()) return undefined;
  for (const end = performance.now() + limitMs; isAtWork(); await wait(LOOKS_EVERY_MS, undefined, { signal }))
    if (performance.now() > end) return true;
  return false;
}
