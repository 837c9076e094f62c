/** What the file tools of this machine have in common. */
import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';
import type { ShownFile } from '../../../../types/agent_findings';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import type { AgentFileChangeStore } from '../../records/file_changes';
import type { LocalNativeCallContext } from '../calls/call_context';
import type { Fields } from '../calls/request';
import type { BoundNode } from './bound_node';

export interface FileCall {
  context: LocalNativeCallContext;
  /** Where changes are written down. */
  store: AgentFileChangeStore;
  /** What the call is about. */
  node: BoundNode;
}

export interface RunningCall {
  signal: AbortSignal;
  /** As they were approved. */
  arguments: Readonly<Record<string, unknown>>;
  /** Whether everything is still as it was approved. */
  check(): Promise<void>;
}

export interface FileWork {
  /** Complete: carrying the call out takes nothing else into account. */
  arguments: Record<string, unknown>;
  /** Another file that has to stay as it is. */
  other?: BoundNode;
  /** The file is a script. */
  changesProgram?: boolean;
  /** What is known without looking at the file, because the call was carried out before. */
  replay?(approved: RunningCall['arguments']): AgentToolResult | undefined;
  /** What the file holds, and where the arguments don't say it what it will hold, for the person who is asked. */
  look?(signal: AbortSignal): Promise<Omit<ShownFile, 'path'>>;
  run(call: RunningCall): Promise<AgentToolResult>;
}

export interface FileTool {
  fields: readonly string[];
  takes: 'folder' | 'file' | 'file or folder' | 'nothing yet';
  /** Changes of one file go one after the other. */
  isChange?: boolean;
  /** Some tell the names of secrets, but none what they hold. */
  takesSensitive?: boolean;
  /** Where the arguments name no path. */
  findPath?(call: Omit<FileCall, 'node'>, given: Fields): string;
  prepare(call: FileCall, given: Fields): Promise<FileWork>;
}

export type FailureStatus = 'failed' | 'cancelled' | 'timed_out' | 'unknown';

export const failure = (
  status: FailureStatus,
  error: LocalAgentContextCode,
  told: Record<string, unknown>,
): AgentToolResult => ({ ok: false, data: { status, ...told }, error });
