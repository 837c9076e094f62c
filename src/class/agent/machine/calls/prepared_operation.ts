import type { AgentFindings } from '../../../../types/agent_findings';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import type { LeftOperation, ReadText } from '../../tools/local_execution';

/** What a tool of this machine is about to do, resolved and bound to the very folder and file that were looked at. */
export interface PreparedNativeOperation {
  /**
   * The resolved arguments, to which an approval is bound. Preparing the call with them again can only
   * confirm them, never choose anew.
   */
  arguments: Record<string, unknown>;
  /** Throws when something has changed since. It never waits, so await `reach` right before. */
  assertCurrent(): void;
  /**
   * Looks at the disk with a time limit, so that `assertCurrent` isn't held up by a disk that no longer
   * answers.
   */
  reach(signal: AbortSignal): Promise<void>;
  /** True when the call changes a script. */
  changesProgram?: boolean;
  /** Reads what the person who is asked for approval should see. */
  look?(signal: AbortSignal): Promise<AgentFindings>;
  /** Only for commands: reads a file that the person should see. Undefined when it can't be shown. */
  readText?(path: string, signal: AbortSignal): Promise<ReadText | undefined>;
  /**
   * Carries the call out; to be called once. It rejects only when nobody knows what became of the call. Any
   * other failure is a result.
   */
  execute(signal: AbortSignal): Promise<AgentToolResult>;
  /** The command that goes on after the call, if there is one. */
  left?(): LeftOperation | undefined;
}
