import dayjs from 'dayjs';
import { hasExactKeys, isPlainRecord } from '../../../rules/records';
import type { AgentEventDTO, AgentRunDTO, AgentToolCallDTO } from '../../../types/agent_contract';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { hasText, t } from '../../locales';
import type { TextPath } from '../../locales/paths';
import { briefMachineLabel } from '../resource_label';
import { SAME_ON_SERVERS } from './shared_names';

/** The state of a step, which decides its icon and its colour. */
export type StepTone = 'active' | 'done' | 'error' | 'warning' | 'stopped';

interface RunStep {
  tone: StepTone;
  text: string;
  /** How many times the same step came in a row. */
  count: number;
}

/** A run with what is known of it. Old events may have been deleted; the stored calls still tell of them. */
export interface RunRecords {
  run: AgentRunDTO;
  /** The run's events, in order. */
  events: readonly AgentEventDTO[];
  toolCalls: readonly AgentToolCallDTO[];
}

const END_TONES: Partial<Record<AgentRunDTO['state'], StepTone>> = {
  completed: 'done',
  failed: 'error',
  cancelled: 'stopped',
  interrupted: 'warning',
};

export const runTone = ({ state }: AgentRunDTO): StepTone => END_TONES[state] ?? 'active';

export const isFinished = (run: AgentRunDTO) => runTone(run) !== 'active';

/**
 * The state of a finished call. What the tool says of its end counts more than the fact that it returned a
 * result.
 */
function resultTone(result: unknown): StepTone {
  const { ok, data } = recordOf(result);
  const { status } = recordOf(data);
  if (status === 'unknown' || status === 'rollback_unknown') return 'warning';
  if (status === 'cancelled') return 'stopped';
  if (ok === false || status === 'failed' || status === 'timed_out' || status === 'rollback_failed')
    return 'error';
  return ok === true ? 'done' : 'warning';
}

/** How many calls have certainly succeeded. */
export function countCompleted({ events, toolCalls }: RunRecords): number {
  const completed = new Set<string>();
  for (const { id, type, payload } of events) {
    const { callId, result } = recordOf(payload);
    if (type === 'tool_call_completed' && resultTone(result) === 'done') completed.add(textOf(callId) || id);
  }
  for (const { callId, status, output } of toolCalls)
    if (status === 'completed' && resultTone(output) === 'done') completed.add(callId);
  return completed.size;
}

const STATE_TEXTS: Record<AgentRunDTO['state'], TextPath> = {
  created: 'aiAgentPanel.progress.preparing',
  preparing: 'aiAgentPanel.progress.preparing',
  planning: 'aiAgentPanel.progress.planning',
  model_call: 'aiAgentPanel.progress.modelThinking',
  tool_validating: 'aiAgentPanel.progress.toolValidating',
  waiting_approval: 'aiAgentPanel.progress.waitingApproval',
  tool_running: 'aiAgentPanel.progress.toolExecuting',
  observing: 'aiAgentPanel.progress.observing',
  reviewing: 'aiAgentPanel.progress.reviewing',
  completed: 'aiAgentPanel.progress.completed',
  failed: 'aiAgentPanel.progress.failed',
  cancelled: 'aiAgentPanel.progress.cancelled',
  interrupted: 'aiAgentPanel.progress.interrupted',
};

/** What the run is doing, or how it has ended. */
export function currentStep(records: RunRecords): string {
  const { run, events } = records;
  const waiting = waitingStep(events.at(-1));
  if (waiting && !isFinished(run)) return waiting;
  const latest = (type: AgentEventDTO['type']) => events.findLast((event) => event.type === type);
  if (run.state === 'tool_running') {
    const call = latest('tool_call_started');
    if (call) return t('aiAgentPanel.progress.toolRunning', { tool: nameTool(call, findCalls(records)) });
  }
  if (run.state === 'model_call') {
    const call = latest('model_call_started');
    const iteration = numberOf(recordOf(call?.payload).iteration) || run.iterations || 1;
    if (call) return t('aiAgentPanel.progress.modelCalling', { iteration });
  }
  return t(STATE_TEXTS[run.state] ?? 'aiAgentPanel.progress.processing');
}

/** What the run waits for, and until when; undefined when it doesn't wait. */
function waitingStep(latest: AgentEventDTO | undefined): string | undefined {
  const { reason, until } = recordOf(latest?.type === 'model_waiting' ? latest.payload : undefined);
  if (!until) return undefined;
  const time = dayjs(textOf(until)).format('HH:mm:ss');
  return t(reason === 'silence' ? 'aiAgentPanel.progress.silence' : 'aiAgentPanel.progress.outage', { time });
}

/** All steps of a run so far. While it goes on, the last one is what it does now. */
export function listSteps(records: RunRecords): RunStep[] {
  const calls = findCalls(records);
  const seen = new Set<string>();
  const steps: RunStep[] = [];
  const add = (tone: StepTone, text: string) => {
    const last = steps.at(-1);
    if (last?.text === text && last.tone === tone) last.count += 1;
    else steps.push({ tone, text, count: 1 });
  };
  for (const event of records.events) {
    if (seen.has(event.id)) continue;
    seen.add(event.id);
    if (event.type === 'plan_generated') for (const text of planSteps(event)) add('done', text);
    const text = stepText(event, calls);
    if (text) add(stepTone(event), text);
  }
  if (!isFinished(records.run)) add('active', currentStep(records));
  return steps;
}

function planSteps({ payload }: AgentEventDTO): string[] {
  const { steps } = recordOf(recordOf(payload).plan);
  const titles = (Array.isArray(steps) ? steps : []).map((step) => textOf(recordOf(step).title).trim());
  const shown = titles
    .filter(Boolean)
    .map((title, at) => t('aiAgentPanel.progress.planStep', { step: at + 1, title }));
  return shown.length > 0 ? shown : [t('aiAgentPanel.progress.planReady')];
}

/** Events whose type alone decides the text. */
const PLAIN_STEPS: Partial<Record<AgentEventDTO['type'], TextPath>> = {
  run_created: 'aiAgentPanel.progress.created',
  plan_started: 'aiAgentPanel.progress.planning',
  plan_failed: 'aiAgentPanel.progress.planFailed',
  memory_retrieval_failed: 'aiAgentPanel.progress.memorySkipped',
  context_prepared: 'aiAgentPanel.progress.contextReady',
  review_started: 'aiAgentPanel.progress.reviewing',
  review_completed: 'aiAgentPanel.progress.reviewCompleted',
  review_failed: 'aiAgentPanel.progress.reviewSkipped',
  run_completed: 'aiAgentPanel.progress.completed',
  run_failed: 'aiAgentPanel.progress.failed',
  run_cancelled: 'aiAgentPanel.progress.cancelled',
  run_interrupted: 'aiAgentPanel.progress.interrupted',
};

const TOOL_RESULTS = {
  active: 'aiAgentPanel.progress.toolUnknown',
  warning: 'aiAgentPanel.progress.toolUnknown',
  done: 'aiAgentPanel.progress.toolCompleted',
  error: 'aiAgentPanel.progress.toolFailed',
  stopped: 'aiAgentPanel.progress.toolCancelled',
} as const;

/** The text for an event; undefined for events that don't concern people. */
function stepText(event: AgentEventDTO, calls: Calls): string | undefined {
  const payload = recordOf(event.payload);
  const plain = PLAIN_STEPS[event.type];
  if (plain) return t(plain);
  const tool = () => ({ tool: nameTool(event, calls) });
  switch (event.type) {
    case 'memory_retrieved': {
      const count = numberOf(payload.count);
      return count > 0
        ? t('aiAgentPanel.progress.memoryReadyCount', { count })
        : t('aiAgentPanel.progress.memoryMissed');
    }
    case 'model_call_completed':
      return t('aiAgentPanel.progress.modelCompleted', { iteration: numberOf(payload.iteration) || 1 });
    case 'approval_granted':
      return t('aiAgentPanel.progress.approvalGranted', tool());
    case 'approval_denied':
      return t('aiAgentPanel.progress.approvalDenied', tool());
    case 'tool_call_rejected':
      return t('aiAgentPanel.progress.toolRejected', tool());
    case 'tool_call_completed':
      return t(TOOL_RESULTS[resultTone(payload.result)], tool());
    default:
      return undefined;
  }
}

const FAILED = new Set<AgentEventDTO['type']>(['run_failed', 'tool_call_rejected', 'approval_denied']);

function stepTone({ type, payload }: AgentEventDTO): StepTone {
  if (type === 'tool_call_completed') return resultTone(recordOf(payload).result);
  if (type === 'run_cancelled') return 'stopped';
  if (type === 'run_interrupted') return 'warning';
  return FAILED.has(type) ? 'error' : 'done';
}

/** The last text that the model wrote, apart from its calls of tools. */
export function lastContent(events: readonly AgentEventDTO[]): string {
  const said = events.findLast(
    ({ type, payload }) => type === 'model_call_completed' && textOf(recordOf(payload).content).trim() !== '',
  );
  return textOf(recordOf(said?.payload).content);
}

/** What the model said together with the call that waits for approval. It usually explains the call. */
export function contentWithCall(events: readonly AgentEventDTO[]): string {
  const answer = events.findLast(({ type }) => type === 'model_call_completed');
  return textOf(recordOf(answer?.payload).content);
}

/** The machine that a call acts on, and what it is about. */
interface KnownCall {
  target: unknown;
  subject: string;
}

/** Calls by their ids. */
type Calls = ReadonlyMap<string, KnownCall>;

function findCalls({ run, events, toolCalls }: RunRecords): Calls {
  const know = (args: Record<string, unknown>, target: unknown, output?: unknown): KnownCall => ({
    target: run.boundTargets.length > 1 ? target : undefined,
    subject: subjectOf(run, { arguments: args, output }),
  });
  const asked = events.flatMap(({ type, payload }) => {
    const calls = type === 'model_call_completed' ? recordOf(payload).toolCalls : undefined;
    return (Array.isArray(calls) ? calls : []).map((call): [string, KnownCall] => {
      const { id, arguments: written } = recordOf(call);
      const args = argumentsIn(textOf(written));
      return [textOf(id), know(args, args.targetRef)];
    });
  });
  const stored = toolCalls.map(({ callId, targetRef, arguments: args, output }): [string, KnownCall] => [
    callId,
    know(args, targetRef, output),
  ]);
  return new Map([...asked, ...stored]);
}

function argumentsIn(written: string): Record<string, unknown> {
  try {
    return recordOf(JSON.parse(written));
  } catch {
    // A model can write anything here. If the arguments are invalid, the tool reports that itself.
    return {};
  }
}

/** The arguments that say what a call is about, in the order in which a person would name them. */
const SUBJECTS = [
  ...['command', 'action', 'service', 'container', 'packages', 'name', 'path'],
  ...['leftPath', 'rightPath', 'query', 'url', 'signal', 'pid', 'host', 'port'],
];

export function subjectOf(
  run: AgentRunDTO,
  { arguments: args, output }: Pick<AgentToolCallDTO, 'arguments' | 'output'>,
): string {
  const { oldPath, newPath, sourcePath, destinationPath } = args;
  if (newPath !== undefined) return `${textOf(oldPath)} → ${textOf(newPath)}`;
  if (destinationPath !== undefined)
    return `${sourceOf(run, args)}${textOf(sourcePath)} → ${textOf(destinationPath)}`;
  const { path, cwd } = recordOf(recordOf(output).data);
  const named = SUBJECTS.flatMap((name) => args[name]).filter(
    (value) => typeof value === 'number' || textOf(value) !== '',
  );
  return named.join(' ') || [path, args.cwd, cwd].map(textOf).find(Boolean) || '';
}

/** The machine that a copy comes from. The step itself names only the one that it goes to. */
function sourceOf({ id, boundTargets }: AgentRunDTO, { sourceRef }: AgentToolCallDTO['arguments']): string {
  const { connectionId } = recordOf(sourceRef);
  const source = boundTargets.find((ref) => ref.kind !== 'local' && ref.connectionId === connectionId);
  return source && boundTargets.length > 1 ? `${briefMachineLabel(source, id)}: ` : '';
}

/** What a tool does, in the person's language, or its technical name if this program doesn't know it. */
export function toolLabel(name: string): string {
  const path = `agentTools.${SAME_ON_SERVERS[name] ?? name}`;
  return hasText(path) ? t(path) : name;
}

/** The most characters of a command that are shown while it runs. */
const SUBJECT_CHARS = 80;

/** Names a call by its tool, its machine if the run has several, and what it is about. */
function nameTool({ payload, runId }: AgentEventDTO, calls: Calls): string {
  const { toolName, callId } = recordOf(payload);
  const name = toolLabel(textOf(toolName)) || t('aiAgentPanel.progress.operation');
  const { target, subject = '' } = calls.get(textOf(callId)) ?? {};
  const line = subject.trim().replace(/\s+/g, ' ');
  return [
    name,
    isRef(target) && briefMachineLabel(target, runId),
    line.length > SUBJECT_CHARS ? `${line.slice(0, SUBJECT_CHARS)}…` : line,
  ]
    .filter(Boolean)
    .join(' · ');
}

export function isRef(value: unknown): value is AgentResourceRef {
  return (
    hasExactKeys(value, ['kind', 'connectionId']) ||
    hasExactKeys(value, ['kind', 'deviceId', 'environmentId'])
  );
}

/** The value if it is a plain record, otherwise an empty one. */
export const recordOf = (value: unknown): Record<string, unknown> => (isPlainRecord(value) ? value : {});
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
const numberOf = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : 0;
