/** How a run reaches this machine: only through calls that were prepared, checked and tied to its sessions. */

import type { AgentFindings } from '../../../types/agent_findings';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';
import type { AgentToolResult } from '../../../types/agent_tool_result';
import type { LocalExecutionSnapshot } from '../../../types/local_agent_session';
import type { FrozenCall } from '../policy/frozen_call';
import type { AgentTool } from './tool';

/** A text that the person is shown, with the digest of the file's bytes. */
export interface ReadText {
  content: string;
  sha256: string;
}

export interface LocalCall extends FrozenCall {
  toolName: string;
  /** Fires when the session ends that the call belongs to. */
  signal: AbortSignal;
  /** Whether the file that the call changes is a script. */
  changesProgram?: boolean;
  /** Gives the text of the file before and after the call, for the person who is asked. */
  look?(signal: AbortSignal): Promise<AgentFindings>;
  /**
   * Only commands have this. Reads a text file of this machine for the person; undefined if it can't be
   * shown.
   */
  readText?(path: string, signal: AbortSignal): Promise<ReadText | undefined>;
  /** Checks everything once more, then carries out the call. This works only once. */
  execute(signal: AbortSignal): Promise<AgentToolResult>;
  /** What still runs when `execute` has given its result, if anything does. */
  left?(): LeftOperation | undefined;
}

export type LeftOperation = Pick<LocalAgentOperation, 'cancel' | 'settled'>;

export interface LocalAgentCallRequest {
  runId: string;
  callId: string;
  target: AgentLocalResourceRef;
  tool: AgentTool;
  arguments: Record<string, unknown>;
  signal: AbortSignal;
}

export type LocalAgentOutcome = 'completed' | 'failed' | 'cancelled' | 'unknown';

/** A call that is being carried out. */
export interface LocalAgentOperation {
  runId: string;
  /** The id of the call. */
  operationId: string;
  target: AgentLocalResourceRef;
  cancel(): void;
  /** Resolves once nothing of the call runs any more. Fails if nobody can say whether something does. */
  settled: Promise<LocalAgentOutcome>;
}

export interface AgentLocalExecutionPort {
  /** Throws unless the run still belongs to its caller, and its sessions are as they were. */
  assertCurrent(runId: string, snapshots: readonly LocalExecutionSnapshot[]): void;
  /** Preparing a call changes nothing on the machine, so it can be repeated or dropped. */
  prepareCall(request: LocalAgentCallRequest): Promise<LocalCall>;
  registerOperation(operation: LocalAgentOperation): void;
  /** The numbers of the run's commands that were left at work, and whose end it hasn't been told since. */
  unfinishedCommands(): number[];
}
