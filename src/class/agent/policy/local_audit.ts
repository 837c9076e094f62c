/**
 * What is kept of calls on this machine: which file or command it was, never what stood in the file or came out of the
 * command. The model gets the rest from memory.
 */

import { sha256 } from '../../../common/digest';
import { say } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import type { AgentMessage, AgentModelToolCall } from '../../../types/agent_message';
import type { AgentToolResult } from '../../../types/agent_tool_result';
import { parseJson } from '../../parse_json';
import { fitJson, tellMissing } from './fitted_json';
import { adviceOn } from './local_advice';
import { safeAgentJson } from './redaction';

const LOCAL_MUTATIONS = new Set([
  'local_file_write_atomic',
  'local_file_rollback',
  'local_file_delete',
  'local_command_exec',
]);

const KEPT_ARGUMENTS = [
  'targetRef',
  'path',
  'command',
  'cwd',
  'expectedSha256',
  'changeId',
  'mode',
  'timeoutMs',
  'maxOutputChars',
];

const KEPT_DATA = [
  'path',
  'workspace',
  'offset',
  'limit',
  'bytesRead',
  'sizeBytes',
  'eof',
  'nextOffset',
  'total',
  'scanned',
  'skipped',
  'truncated',
  'type',
  'modifiedAt',
  'readOnly',
  'sha256',
  'status',
  'code',
  'changeId',
  'recoveryPath',
  'cwd',
  'exitCode',
  'running',
  'durationMs',
  'endedInBackground',
  'originalSha256',
  'appliedSha256',
];

/** The name of the tool alone decides: no flag in a call or a result can say otherwise. */
export const isLocalAgentMutation = (toolName: string): boolean => LOCAL_MUTATIONS.has(toolName);

/**
 * The arguments as they may be stored. They stay as they are for a call that neither is on this machine nor
 * could change it.
 */
export function localAgentArgumentSummary(
  toolName: string,
  args: Record<string, unknown>,
  isLocal = false,
): Record<string, unknown> {
  if (!isLocal && !isLocalAgentMutation(toolName)) return args;
  const { content } = args;
  return {
    bodyOmitted: true,
    ...pick(args, KEPT_ARGUMENTS),
    ...(typeof content === 'string' && {
      contentSha256: sha256(content),
      contentBytes: Buffer.byteLength(content),
    }),
  };
}

export function localAgentCallSummary(call: AgentModelToolCall, isLocal = false): AgentModelToolCall {
  if (!isLocal && !isLocalAgentMutation(call.name)) return call;
  const { id, name } = call;
  const args = parseJson(call.arguments);
  const summary = localAgentArgumentSummary(name, isPlainRecord(args) ? args : {}, isLocal);
  return { id, name, arguments: safeAgentJson(summary, 0) };
}

export const isLocalResult = ({ metadata }: AgentToolResult): boolean => metadata?.localWorkspace === true;

/** The result as it may be stored. It stays as it is when it didn't come from this machine. */
export function summarizeLocalAgentResult(result: AgentToolResult): AgentToolResult {
  if (!isLocalResult(result)) return result;
  const data = isPlainRecord(result.data) ? result.data : {};
  return {
    ok: result.ok,
    data: {
      bodyOmitted: true,
      ...pick(data, KEPT_DATA),
      ...(Array.isArray(data.matches) && { matchCount: data.matches.length }),
      ...(Array.isArray(data.entries) && { entryCount: data.entries.length }),
    },
    ...(result.error && { error: result.error }),
    metadata: { localWorkspace: true },
  };
}

/** What the model sees of a result from this machine. It is never stored. */
export function localAgentModelObservation(result: AgentToolResult, maxChars: number): string {
  const failure = failureOf(result);
  // The words of `failure` take the place of the code.
  const known =
    failure.error && isPlainRecord(result.data) ? { ...result.data, code: undefined } : result.data;
  const safe = known === undefined ? undefined : parseJson(safeAgentJson(known, 0));
  // The result isn't stored, so the part that is cut here can only be had by another call.
  const data = fitJson(safe, maxChars, (count, unit) => `...[${tellMissing(count, unit)}]...`);
  const told = { ...result, ...failure, data, metadata: { localWorkspace: true } };
  return safeAgentJson(told, 0);
}

/**
 * `LOCAL_AGENT_INTERNAL_ERROR` also stands for a command that has ended without success. That is no fault of
 * this program, so the model is told how the command ended.
 */
function failureOf({ error, data }: AgentToolResult): { error?: string; advice?: string } {
  const { exitCode, partial } = isPlainRecord(data) ? data : {};
  if (partial === true) return { advice: say('AGENT_PLACES_MISSING_HERE') };
  if (error !== 'LOCAL_AGENT_INTERNAL_ERROR' || exitCode === undefined) return adviceOn(error);
  const isEnded = Number.isInteger(exitCode);
  return { error: isEnded ? `${say('AGENT_COMMAND_ENDED')}：${exitCode}` : say('AGENT_COMMAND_KILLED') };
}

/** The checkpoint as it may be stored. The given one stays whole: the run goes on with it. */
export function localAgentCheckpointSummary(
  checkpoint: AgentCheckpoint,
  isLocalCall = (call: AgentModelToolCall) => aimsAtThisMachine(call, checkpoint),
): AgentCheckpoint {
  const summarize = (call: AgentModelToolCall) => localAgentCallSummary(call, isLocalCall(call));
  const { pendingToolCall, remainingToolCalls, inFlightToolCall, inFlightToolCalls } = checkpoint;
  return {
    ...checkpoint,
    messages: checkpoint.messages.map((message) => summarizeMessage(message, summarize)),
    ...(pendingToolCall && { pendingToolCall: summarize(pendingToolCall) }),
    ...(remainingToolCalls && { remainingToolCalls: remainingToolCalls.map(summarize) }),
    ...(inFlightToolCall && { inFlightToolCall: summarize(inFlightToolCall) }),
    ...(inFlightToolCalls && { inFlightToolCalls: inFlightToolCalls.map(summarize) }),
  };
}

function summarizeMessage(
  message: AgentMessage,
  summarize: (call: AgentModelToolCall) => AgentModelToolCall,
): AgentMessage {
  if (message.role === 'tool') {
    // Looked for before the text is parsed: a conversation has many long results, and they all come by here
    // with each checkpoint.
    const result = message.content.includes('"localWorkspace"') ? parseJson(message.content) : undefined;
    return isToolResult(result) && isLocalResult(result)
      ? { ...message, content: safeAgentJson(summarizeLocalAgentResult(result), 0) }
      : message;
  }
  const toolCalls = message.toolCalls?.map(summarize);
  if (!toolCalls?.some((call, at) => call !== message.toolCalls?.[at])) return message;
  // The message's text, its reasoning and what the provider wants back may all repeat what the call holds.
  return { role: message.role, content: '', toolCalls };
}

const isToolResult = (value: unknown): value is AgentToolResult =>
  isPlainRecord(value) && typeof value.ok === 'boolean' && isPlainRecord(value.metadata);

/** Whether the call is for this machine. In doubt it is, which only keeps more off the disk. */
function aimsAtThisMachine(call: AgentModelToolCall, { boundTargets }: AgentCheckpoint): boolean {
  const args = parseJson(call.arguments);
  if (args === undefined) return boundTargets.some((target) => target.kind === 'local');
  const targetRef = isPlainRecord(args) ? args.targetRef : undefined;
  if (isPlainRecord(targetRef) && 'kind' in targetRef) return targetRef.kind === 'local';
  return boundTargets.length === 1 && boundTargets[0]?.kind === 'local';
}

function pick(from: Record<string, unknown>, names: readonly string[]): Record<string, unknown> {
  return Object.fromEntries(
    names.filter((name) => Object.hasOwn(from, name)).map((name) => [name, from[name]]),
  );
}
