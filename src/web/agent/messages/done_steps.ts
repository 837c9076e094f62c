import dayjs from 'dayjs';
import type { AgentFileChangeDTO, AgentRunDTO, AgentToolCallDTO } from '../../../types/agent_contract';
import { hasText, t } from '../../locales';
import { findCodeText } from '../../locales/code_text';
import type { TextPath } from '../../locales/paths';
import { briefMachineLabel } from '../resource_label';
import { isFinished, recordOf, type StepTone, subjectOf, textOf, toolLabel } from './run_steps';
import { type WrittenText, writtenBy } from './written_text';

/**
 * One call of a tool and its result. It is made from the stored calls, which are kept as long as their run.
 */
interface DoneStep {
  id: string;
  tone: StepTone;
  /** How the call has ended, in words. */
  label: string;
  tool: string;
  /** The machine's name; empty when the run has only one machine. */
  machine: string;
  /** The command, the path or whatever else the call was about. */
  subject: string;
  /** The folder, the exit code, the duration and similar facts. */
  details: string;
  /** What the call has written into a file. */
  written: WrittenText | undefined;
  /** The tool's output, as far as it was stored. */
  output: string;
  /** The change that the call made to a file, if it made one. */
  change: AgentFileChangeDTO | undefined;
}

/** A run's steps in one line, such as "web-01, 14:05: 7 steps, 2 changes, 3 commands, 1 failed". */
export function tellSteps(run: AgentRunDTO): string {
  const { all = 0, changes = 0, commands = 0, failed = 0, unknown = 0 } = run.steps ?? {};
  const comma = t('aiAgentPanel.steps.comma');
  const machines = run.boundTargets.map((ref) => briefMachineLabel(ref, run.id));
  const time = dayjs(run.createdAt);
  const counts = [
    t('aiAgentPanel.steps.all', { count: all }),
    changes > 0 && t('aiAgentPanel.steps.changes', { count: changes }),
    commands > 0 && t('aiAgentPanel.steps.commands', { count: commands }),
    failed > 0 && t('aiAgentPanel.steps.failed', { count: failed }),
    unknown > 0 && t('aiAgentPanel.steps.unknown', { count: unknown }),
  ];
  return t('aiAgentPanel.steps.line', {
    where: [...machines, time.format(time.isSame(dayjs(), 'day') ? 'HH:mm' : 'YYYY-MM-DD HH:mm')].join(comma),
    counts: counts.filter(Boolean).join(comma),
  });
}

export function listDoneSteps(
  run: AgentRunDTO,
  toolCalls: readonly AgentToolCallDTO[],
  fileChanges: readonly AgentFileChangeDTO[],
): DoneStep[] {
  return toolCalls.map((call) => {
    const state = stateOf(run, call);
    const common = COMMON_STATES[state];
    const change = fileChanges.find(({ toolCallId }) => toolCallId === call.callId);
    return {
      id: call.id,
      tone: TONES[state] ?? 'done',
      label: common ? t(common) : stateText('states', state),
      tool: toolLabel(call.arguments.waitFor === undefined ? call.toolName : 'local_command_wait'),
      machine: call.targetRef && run.boundTargets.length > 1 ? briefMachineLabel(call.targetRef, run.id) : '',
      subject: subjectOf(run, call) || (change?.path ?? ''),
      details: detailsOf(call),
      written: writtenBy(call),
      output: outputOf(call),
      change,
    };
  });
}

/** States in the result of a call that say more about its end than the call's own state. */
const RESULT_STATES = new Set([
  'applied',
  'rolled_back',
  'trashed',
  'completed',
  'failed',
  'cancelled',
  'timed_out',
  'unknown',
]);
const TONES: Record<string, StepTone> = {
  unknown: 'warning',
  denied: 'stopped',
  cancelled: 'stopped',
  failed: 'error',
  timed_out: 'error',
  waiting: 'active',
  running: 'active',
};

/** States whose texts are shared with other parts of the program. */
const COMMON_STATES: Partial<Record<string, TextPath>> = {
  waiting: 'state.waiting',
  running: 'state.running',
  completed: 'state.completed',
  failed: 'state.failed',
  cancelled: 'state.canceled',
};

function stateOf(run: AgentRunDTO, { status, output, targetRef }: AgentToolCallDTO): string {
  if (status === 'pending' || status === 'running' || status === 'waiting_approval') {
    // If the run has ended, the call had begun, but its end was never reported.
    if (isFinished(run)) return 'unknown';
    return status === 'waiting_approval' ? 'waiting' : 'running';
  }
  const result = textOf(recordOf(recordOf(output).data).status);
  // The agent stopped waiting for the command, which went on running.
  if (result === 'running') return targetRef?.kind === 'local' ? 'leftHere' : 'left';
  return status !== 'denied' && RESULT_STATES.has(result) ? result : status;
}

/** What has become of a changed file. If the change couldn't be taken back, the text says why. */
export function changeText({ status, error, isNewFile }: AgentFileChangeDTO): string {
  if (status === 'rollback_failed' && error) return codeReason(error) ?? error;
  const ofNewFile = `aiAgentPanel.audit.newFileStates.${status}`;
  return isNewFile && hasText(ofNewFile) ? t(ofNewFile) : stateText('changesStates', status);
}

const CODE = /^[A-Z][A-Z\d_]{0,79}$/;

function detailsOf({ output, error, arguments: args, approval, durationMs }: AgentToolCallDTO): string {
  const data = recordOf(recordOf(output).data);
  const { code, exitCode } = { ...data, ...recordOf(data.execution) };
  const { endedInBackground: ended } = data;
  const recoveryPath = textOf(data.recoveryPath);
  // When a command ended with an error, the exit code says so, and the general error code would add nothing.
  const isToldByExit = code === 'LOCAL_AGENT_INTERNAL_ERROR' && Number.isInteger(exitCode);
  const details = [
    args.command !== undefined && textOf(args.cwd),
    args.asRoot === true && t('agentParameters.asRoot'),
    recoveryPath && t('aiAgentPanel.audit.recoveryPath', { path: recoveryPath }),
    approval !== 'not_required' && stateText('decisions', approval),
    typeof code === 'string' && CODE.test(code) ? !isToldByExit && codeDetail(code) : error,
    Number.isInteger(exitCode) && t('aiAgentPanel.audit.exitCode', { code: Number(exitCode) }),
    Array.isArray(ended) && t('aiAgentPanel.audit.alsoEnded', { commands: ended.map(textOf).join(', ') }),
    durationMs > 0 && t('aiAgentPanel.audit.duration', { duration: durationMs }),
  ];
  return details.filter(Boolean).join(' · ');
}

function codeDetail(code: string): string {
  const text = codeReason(code);
  return text ? `${text} · ${code}` : code;
}

/** The reason that an error code of a tool stands for, in words. */
export const codeReason = (code: string): string | undefined =>
  findCodeText('aiAgentPanel.audit.errors', code) ??
  findCodeText('localWorkspace.files.errors', code) ??
  findCodeText('aiAgentPanel.localPermission.errors', code);

/** Fields of a result that the line above the output shows already, or that tell people nothing. */
const TOLD = [
  'execution',
  'status',
  'code',
  'exitCode',
  'path',
  'recoveryPath',
  'changeId',
  'restoredSha256',
];

/** The tool's output as text, or else the remaining fields of its result. */
function outputOf(call: AgentToolCallDTO): string {
  const { ok, data, artifact } = recordOf(call.output);
  const facts = recordOf(data);
  if (facts.bodyOmitted === true) return '';
  const { stdout, stderr } = recordOf(facts.execution ?? data);
  const text = [stdout, stderr, facts.content].map(textOf).filter(Boolean).join('\n');
  // For a long text, only the beginning and the end are stored, as JSON.
  const ends = textOf(recordOf(artifact).preview).replaceAll('\\n', '\n');
  if (text || ends) return text || ends;
  // Digests and the old text say nothing to somebody who reads what was written.
  if (ok === true && writtenBy(call)) return '';
  if (Array.isArray(data)) return JSON.stringify(data, null, 2);
  const untold = Object.entries(facts).filter(([name]) => !TOLD.includes(name));
  return untold.length > 0 ? JSON.stringify(Object.fromEntries(untold), null, 2) : '';
}

/** The text for a state, or the state itself if this program doesn't know it. */
function stateText(table: 'states' | 'decisions' | 'changesStates', state: string): string {
  const path = `aiAgentPanel.audit.${table}.${state}`;
  return hasText(path) ? t(path) : state;
}
