import type { AgentFindings } from '../../../../types/agent_findings';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import type { LeftOperation, ReadText } from '../../tools/local_execution';

/** What a tool of this machine is about to do, resolved and bound to the very folder and file that were looked at. */
export interface PreparedNativeOperation {
  /** As an approval is bound to them. Preparing with them again can only confirm what they name, never choose anew. */
  arguments: Record<string, unknown>;
  /** Never waits: await `reach` right before. */
  assertCurrent(): void;
  /** Looks at the disk with a limit, so that `assertCurrent` isn't held up by one that no longer answers. */
  reach(signal: AbortSignal): Promise<void>;
  /** Its file is a script. */
  changesProgram?: boolean;
  /** For the person who is asked. */
  look?(signal: AbortSignal): Promise<AgentFindings>;
  /** Of a command: a text that the person is to see, or undefined for what can't be shown. */
  readText?(path: string, signal: AbortSignal): Promise<ReadText | undefined>;
  /** Once. Fails only when nobody knows what became of it; any other failure is a result. */
  execute(signal: AbortSignal): Promise<AgentToolResult>;
  /** What goes on after that, if anything does. */
  left?(): LeftOperation | undefined;
}
