/** Commands on servers that go on although their run has ended, or no longer waits for them. */
import type { AgentLeftCommand } from '../../../types/agent_contract';

const commands = new Map<string, AgentLeftCommand[]>();

export const leftCommandsOf = (runId: string): AgentLeftCommand[] => commands.get(runId) ?? [];

/** Gives the way to take it out again. */
export function noteLeftCommand(runId: string, command: AgentLeftCommand): () => void {
  commands.set(runId, [...leftCommandsOf(runId), command]);
  return () => {
    const others = leftCommandsOf(runId).filter((one) => one !== command);
    if (others.length > 0) commands.set(runId, others);
    else commands.delete(runId);
  };
}
