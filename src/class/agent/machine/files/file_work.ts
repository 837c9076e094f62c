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
  /** The file or folder that the call is about. */
  node: BoundNode;
}

export interface RunningCall {
  signal: AbortSignal;
  /** The arguments as they were approved. */
  arguments: Readonly<Record<string, unknown>>;
  /** Throws when anything is no longer as it was approved. */
  check(): Promise<void>;
}

export interface FileWork {
  /** The complete arguments: nothing else decides what the call does. */
  arguments: Record<string, unknown>;
  /** Another file that must not have changed when the call runs. */
  other?: BoundNode;
  /** The file is a script. */
  changesProgram?: boolean;
  /**
   * The result of the call when it was carried out before, known without looking at the file; else undefined.
   */
  replay?(approved: RunningCall['arguments']): AgentToolResult | undefined;
  /**
   * For the person who is asked: what the file holds now and, when the arguments don't say it, what it will
   * hold.
   */
  look?(signal: AbortSignal): Promise<Omit<ShownFile, 'path'>>;
  run(call: RunningCall): Promise<AgentToolResult>;
}

export interface FileTool {
  fields: readonly string[];
  takes: 'folder' | 'file' | 'file or folder' | 'nothing yet';
  /** True for a tool that changes its file. Meanwhile other changes of the same file are refused. */
  isChange?: boolean;
  /** True for a tool that may be used on files with secrets: it tells their names, never their content. */
  takesSensitive?: boolean;
  /** Finds the path when the arguments name none. */
  findPath?(call: Omit<FileCall, 'node'>, given: Fields): string;
  prepare(call: FileCall, given: Fields): Promise<FileWork>;
}

export type FailureStatus = 'failed' | 'cancelled' | 'timed_out' | 'unknown';

export const failure = (
  status: FailureStatus,
  error: LocalAgentContextCode,
  told: Record<string, unknown>,
): AgentToolResult => ({ ok: false, data: { status, ...told }, error });
