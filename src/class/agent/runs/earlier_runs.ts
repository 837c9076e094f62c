/** What the model is told of the earlier tasks of a conversation: what was said, and what was done, from the stored calls. */

import { say } from '../../../common/say';
import { isChanging } from '../../../rules/agent_permissions';
import type { AgentTerminalStatus } from '../../../rules/agent_run_states';
import { isPlainRecord } from '../../../rules/records';
import type { AgentMessage } from '../../../types/agent_message';
import { parseJson } from '../../parse_json';
import { cutText, type EarlierStep, shortJson, tellSteps } from '../loop/earlier_steps';
import { taskMessage } from '../loop/run_task';
import {
  agentResourceRefKey,
  nameTarget,
  parseOptionalStoredAgentResourceRef,
  parseStoredAgentResourceRefs,
} from '../policy/resource_refs';
import type { AgentEventStore, AgentRunRow } from '../records/event_store';
import {
  type AgentFileChangeRow,
  AgentFileChangeStore,
  canBeTakenBack,
  isNewFile,
} from '../records/file_changes';
import { leftCommandsOf } from '../records/left_commands';
import type { AgentToolCallRow } from '../records/tool_call_store';
import { AgentRefusal } from '../refusal';
import { savedNameOf } from '../resources/saved_connections';
import { waitCall } from '../tools/server/server_tool';
import { today } from './opening';

/** So much is told in full: enough for "do the same on the other server". */
const MAX_EARLIER_RUNS = 8;
const MAX_EARLIER_CHARS = 32_000;
/**
 * Tasks before those are told in short, since what the person has said there still holds, such as what must
 * never be touched.
 */
const MAX_OLDER_RUNS = 100;
const MAX_OLDER_CHARS = 12_000;
const OLDER_RUN_CHARS = 1000;
/** The length of all steps of one task. If there are many, each is told shorter. */
const MAX_STEPS_CHARS = 24_000;
const STEP_CHARS = { least: 200, most: 2000 };

/**
 * The tasks that led to this run, oldest first. The latest one and the latest answer are always among them.
 * If there is no room for all, the steps of older ones are told shorter, and then the first message says in
 * short what was asked and answered before.
 */
export function conversationHistory(store: AgentEventStore, run: AgentRunRow): AgentMessage[] {
  const taken: AgentMessage[] = [];
  let runs = 0;
  let size = 0;
  let hasAnswer = false;
  let last = run;
  while (last.parentRunId && runs < MAX_EARLIER_RUNS) {
    const parent = requireParent(store, last);
    const isAnswer = parent.status === 'completed';
    let told = tellRun(store, parent);
    if (runs > 0 && size + lengthOf(told) > MAX_EARLIER_CHARS)
      told = tellRun(store, parent, STEP_CHARS.least);
    size += lengthOf(told);
    if (runs > 0 && size > MAX_EARLIER_CHARS && (hasAnswer || !isAnswer)) break;
    taken.unshift(...told);
    runs += 1;
    hasAnswer ||= isAnswer;
    last = parent;
  }
  return [...tellOlderRuns(store, last), ...taken];
}

const lengthOf = (messages: readonly AgentMessage[]): number =>
  messages.reduce((sum, { content }) => sum + content.length, 0);

function requireParent(store: AgentEventStore, run: AgentRunRow): AgentRunRow {
  const parent = store.getRun(run.parentRunId);
  if (!parent) throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_RUN_GONE'));
  if (parent.conversationId !== run.conversationId)
    throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 运行会话关系不合法');
  return parent;
}

const OLDER_NOTICE =
  '此会话更早的任务，已缩短，不要重复。用户在其中提出的要求和限制仍然有效；回答中的内容须重新验证。';

function tellOlderRuns(store: AgentEventStore, { parentRunId }: AgentRunRow): AgentMessage[] {
  const runs: AgentRunRow[] = [];
  let run = store.getRun(parentRunId);
  for (; run && runs.length < MAX_OLDER_RUNS; run = store.getRun(run.parentRunId)) runs.unshift(run);
  if (runs.length === 0) return [];
  const room = Math.min(OLDER_RUN_CHARS, Math.floor(MAX_OLDER_CHARS / runs.length));
  const tasks = runs.map((run) => ({
    date: dayOf(run),
    task: cutText(run.task, Math.floor(room * 0.8)),
    answer: cutText(endOf(run), Math.floor(room * 0.2)),
  }));
  return [{ role: 'user', content: JSON.stringify({ notice: OLDER_NOTICE, tasks }) }];
}

const ENDS: Readonly<Record<Exclude<AgentTerminalStatus, 'completed'> | 'interrupted', string>> = {
  failed: '任务没有完成，因为出错而结束',
  cancelled: '任务没有完成，中途被停止',
  interrupted: '任务没有完成，因为程序或其窗口关闭而中断',
};

function endOf({ status, result, error }: AgentRunRow): string {
  if (status === 'completed') return result || '（没有写出回答）';
  const end = Object.hasOwn(ENDS, status) ? ENDS[status as keyof typeof ENDS] : status;
  return [end, error].filter(Boolean).join('：');
}

const dayOf = ({ createdTime }: AgentRunRow): string => createdTime.slice(0, 'YYYY-MM-DD'.length);

type ToldCall = AgentToolCallRow & { outcome: string; change: AgentFileChangeRow | undefined };

/**
 * Tells a task as a question and an answer. If it was completed, the answer says what was found out, and only
 * changes are told beside it, including those that the person refused.
 */
function tellRun(store: AgentEventStore, run: AgentRunRow, mostOfStep = STEP_CHARS.most): AgentMessage[] {
  const { id, task, status } = run;
  const isCompleted = status === 'completed';
  const decided = new Set(store.listApprovals(id).map(({ toolCallId }) => toolCallId));
  const changes = new Map(
    new AgentFileChangeStore().listOfRuns([id]).map((change) => [change.toolCallId, change]),
  );
  const calls = store
    .listToolCalls(id)
    .map((call) => {
      const change = changes.get(call.callId);
      const outcome = change?.status === 'rolled_back' ? 'undone' : outcomeOf(call, decided);
      return { ...call, outcome, change };
    })
    .filter((call) => !isCompleted || isChange(call));
  const asked = taskMessage(task);
  // An earlier day is told, as the server may have changed since then.
  const day = dayOf(run) === today() ? '' : `\n（${dayOf(run)}）`;
  const steps = calls.length > 0 ? `\n\n${tellSteps(stepsOf(run, calls, mostOfStep)).content}` : '';
  const atWork = leftCommandsOf(id).map(
    ({ server, number }) => `\n\n${server}：${say('AGENT_LEFT_AT_WORK', { call: waitCall(number) })}`,
  );
  return [
    { ...asked, content: asked.content + day + steps },
    { role: 'assistant', content: endOf(run) + atWork.join('') },
  ];
}

function stepsOf(
  { boundTargets, boundMachines, boundNames, terminalId }: AgentRunRow,
  calls: readonly ToldCall[],
  mostOfStep: number,
): EarlierStep[] {
  const places = parseJson(boundMachines);
  const names: string[] = JSON.parse(boundNames);
  const machines = new Map(
    parseStoredAgentResourceRefs(boundTargets, terminalId).map((ref, at) => {
      const place: unknown = Array.isArray(places) ? places[at] : undefined;
      const label = ref.kind === 'local' ? undefined : (savedNameOf(ref) ?? names[at]);
      return [
        agentResourceRefKey(ref),
        nameTarget({ ref, label, machine: place ? String(place) : undefined }),
      ];
    }),
  );
  const room = Math.min(mostOfStep, Math.max(STEP_CHARS.least, Math.floor(MAX_STEPS_CHARS / calls.length)));
  return calls.map(({ change, ...call }) => {
    const target = parseOptionalStoredAgentResourceRef(call.targetRef);
    const { targetRef: _, missingCapability: _reason, found: _found, ...args } = recordIn(call.arguments);
    if (change) delete args.path;
    return {
      ...(target && { machine: machines.get(agentResourceRefKey(target)) }),
      tool: call.toolName,
      // In the texts below, these may be cut away.
      ...(change && { path: change.path, changeId: undoableBy(change) }),
      arguments: shortJson(JSON.stringify(args), Math.floor(room / 2)),
      outcome: call.outcome,
      output: shortJson(withoutNumber(call.output) || call.error, Math.floor(room / 2)),
    };
  });
}

const isChange = ({ risk, outcome }: ToldCall): boolean =>
  isChanging(risk) && ['completed', 'undone', 'unknown', 'denied'].includes(outcome);

/**
 * The id by which the model can take a change back; undefined if there is nothing to take back, or no tool for
 * it. On FTP servers only the person can do that, and a new file of this machine is deleted instead.
 */
function undoableBy(change: AgentFileChangeRow): string | undefined {
  const hasTool = change.terminalId !== '' || (isOnThisMachine(change) && !isNewFile(change));
  return hasTool && canBeTakenBack(change) ? change.id : undefined;
}

const isOnThisMachine = ({ targetRef }: AgentFileChangeRow): boolean =>
  parseOptionalStoredAgentResourceRef(targetRef ?? '')?.kind === 'local';

/** If a call itself reports one of these, it may go on, or was stopped in its midst. */
const UNSURE: readonly unknown[] = ['unknown', 'running', 'cancelled', 'timed_out'];

/**
 * What became of a call, as the model is told. It is "unknown" if something may have been done, if only in
 * part. A call that was denied without a question was forbidden by the permission mode.
 */
function outcomeOf({ status, callId, output }: AgentToolCallRow, decided: ReadonlySet<string>): string {
  const { data } = recordIn(output);
  const said = isPlainRecord(data) ? data.status : undefined;
  if (status === 'running' || UNSURE.includes(said)) return 'unknown';
  return status === 'denied' && !decided.has(callId) ? 'forbidden' : status;
}

/** Takes out the number of a running command, by which only the command's own run could wait for it. */
function withoutNumber(output: string): string {
  const { data, ...result } = recordIn(output);
  if (!isPlainRecord(data) || data.running === undefined) return output;
  const { running: _running, next: _next, ...rest } = data;
  return JSON.stringify({ ...result, data: rest });
}

function recordIn(json: string): Record<string, unknown> {
  const value = parseJson(json);
  return isPlainRecord(value) ? value : {};
}
