/** Commands on servers that go on although their run has ended, or no longer waits for them. */
import { setTimeout as wait } from 'node:timers/promises';
import type { AgentLeftCommand } from '../../../types/agent_contract';
import type { LeftCommand } from '../../server/command';

interface NotedCommand extends AgentLeftCommand {
  connectionId: string;
  /** The number by which a model can wait for the end of the command. */
  number: number;
}

const LOOKS_EVERY_MS = 250;

const commands = new Map<string, NotedCommand[]>();
/** The numbers by host and shell, so that a command that is noted anew keeps its own. */
const numbers = new Map<string, number>();
let lastNumber = 0;

/** A number that no other command of this program has. */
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

/** Adds a command to those of its run. The function that it gives takes the command out again. */
export function noteLeftCommand(runId: string, command: NotedCommand): () => void {
  commands.set(runId, [...leftCommandsOf(runId), command]);
  return () => {
    const others = leftCommandsOf(runId).filter((one) => one !== command);
    if (others.length > 0) commands.set(runId, others);
    else commands.delete(runId);
  };
}

/**
 * Waits for a command, and tells whether it still runs after `limitMs`. Undefined if no noted command has
 * this number. The code that follows a command takes it out when it is over.
 */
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
