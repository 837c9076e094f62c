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
  /** Ends with the session that the call belongs to. */
  signal: AbortSignal;
  /** Its file is a script. */
  changesProgram?: boolean;
  /** For the person: what the file holds, and will hold. */
  look?(signal: AbortSignal): Promise<AgentFindings>;
  /** Of a command: a text of this machine for the person, or undefined for what can't be shown. */
  readText?(path: string, signal: AbortSignal): Promise<ReadText | undefined>;
  /** Checks everything once more, then carries the call out: once. */
  execute(signal: AbortSignal): Promise<AgentToolResult>;
  /** What goes on after that, if anything does. */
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
  /** Once nothing of it is left. It fails when nobody can say whether something is. */
  settled: Promise<LocalAgentOutcome>;
}

export interface AgentLocalExecutionPort {
  /** Throws unless the run still belongs to its caller and its sessions are as they were. */
  assertCurrent(runId: string, snapshots: readonly LocalExecutionSnapshot[]): void;
  /** Changes nothing on the machine, so that it can be repeated and dropped. */
  prepareCall(request: LocalAgentCallRequest): Promise<LocalCall>;
  registerOperation(operation: LocalAgentOperation): void;
}
