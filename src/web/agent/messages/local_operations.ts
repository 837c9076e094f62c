/*
 * Turns a run's stored tool calls and file changes into rows of translated text for the local
 * machine. Calls are picked by their target and changes by their terminal id. Each gets a single
 * state word, from which both its tone and its label are looked up, so the two can't disagree.
 * Nothing is kept between calls, and the rows stay in the order of the input.
 */
import dayjs from 'dayjs';
import type { AgentFileChangeDTO, AgentRunDTO, AgentToolCallDTO } from '../../../types/agent_contract';
import { hasText, locale, t } from '../../locales';
import { findCodeText } from '../../locales/code_text';
import { isLocalTarget } from '../../stores/agent_session/run_phase';
import { isFinished, recordOf, type StepTone, textOf, toolLabel } from './run_steps';

/** What a run has done on this machine, as far as it was kept: never what stood in a file or a command. */
export interface LocalOperation {
  id: string;
  tone: StepTone;
  /** How it stands. */
  label: string;
  tool: string;
  /** The rest that is known of it. */
  details: string[];
}

export interface LocalFileChange {
  id: string;
  tone: StepTone;
  label: string;
  path: string;
}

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
/**
 * States without an entry, such as applied or trashed, get the tone done, so a new state that
 * isn't a success must be added here.
 */
const OPERATION_TONES: Record<string, StepTone> = {
  unknown: 'warning',
  denied: 'stopped',
  cancelled: 'stopped',
  failed: 'error',
  timed_out: 'error',
  waiting: 'active',
  running: 'active',
};
/** Those that other things have, too. */
const COMMON_STATES = {
  waiting: 'state.waiting',
  running: 'state.running',
  completed: 'state.completed',
  failed: 'state.failed',
  cancelled: 'state.canceled',
} as const;
/**
 * Only a short name in capitals passes as a code, which keeps free text in that field out of the
 * details.
 */
const CODE = /^[A-Z][A-Z\d_]{0,79}$/;

export function listLocalOperations(
  run: AgentRunDTO,
  toolCalls: readonly AgentToolCallDTO[],
): LocalOperation[] {
  // Calls without a target are left out too.
  return toolCalls
    .filter(({ targetRef }) => targetRef && isLocalTarget(targetRef))
    .map((call) => {
      const state = operationState(run, call);
      return {
        id: call.id,
        tone: OPERATION_TONES[state] ?? 'done',
        label:
          state in COMMON_STATES
            ? t(COMMON_STATES[state as keyof typeof COMMON_STATES])
            : stateText('aiAgentPanel.audit.states', state),
        tool: toolLabel(call.toolName),
        details: detailsOf(call),
      };
    });
}

/**
 * The status in the tool's result wins over the call's own if it is in RESULT_STATES: a completed
 * call whose result says timed_out becomes timed_out and gets the tone error. A denied call stays
 * denied whatever its output holds.
 */
function operationState(run: AgentRunDTO, { status, output }: AgentToolCallDTO): string {
  if (status === 'pending' || status === 'running' || status === 'waiting_approval') {
    // It had begun, and nobody has heard of its end.
    if (isFinished(run)) return 'unknown';
    return status === 'waiting_approval' ? 'waiting' : 'running';
  }
  const result = textOf(recordOf(recordOf(output).data).status);
  return status !== 'denied' && RESULT_STATES.has(result) ? result : status;
}

function detailsOf({
  output,
  arguments: args,
  approval,
  durationMs,
  updatedAt,
  createdAt,
}: AgentToolCallDTO): string[] {
  const data = recordOf(recordOf(output).data);
  const { code, exitCode } = data;
  // The first text that isn't empty wins, so what the result reports comes before what was asked
  // for, and a change's id is the last resort.
  const target = [data.path, data.cwd, args.path, args.cwd, args.changeId].map(textOf).find(Boolean);
  const recoveryPath = textOf(data.recoveryPath);
  const time = dayjs(updatedAt || createdAt);
  // A command that ended without success has no other fault than that.
  const isToldByExit = code === 'LOCAL_AGENT_INTERNAL_ERROR' && Number.isInteger(exitCode);
  // Entries that don't apply are false, undefined or empty and are filtered out at the end. With
  // LOCAL_AGENT_INTERNAL_ERROR and exit code 2, only the exit code is shown; without a whole
  // number as exit code, the error code appears.
  return [
    target,
    recoveryPath && t('aiAgentPanel.audit.recoveryPath', { path: recoveryPath }),
    stateText('aiAgentPanel.audit.decisions', approval),
    typeof code === 'string' && CODE.test(code) && !isToldByExit && codeDetail(code),
    Number.isInteger(exitCode) && t('aiAgentPanel.audit.exitCode', { code: Number(exitCode) }),
    durationMs > 0 && t('aiAgentPanel.audit.duration', { duration: durationMs }),
    time.isValid() && time.toDate().toLocaleString(locale.value, { dateStyle: 'short', timeStyle: 'medium' }),
  ].filter((detail): detail is string => Boolean(detail));
}

function codeDetail(code: string): string {
  // The first table that knows the code decides the text.
  const text =
    findCodeText('aiAgentPanel.audit.errors', code) ??
    findCodeText('localWorkspace.files.errors', code) ??
    findCodeText('aiAgentPanel.localPermission.errors', code);
  return text ? `${text} · ${code}` : code;
}

const CHANGE_TONES: Record<string, StepTone> = {
  unknown: 'warning',
  rollback_unknown: 'warning',
  failed: 'error',
  rollback_failed: 'error',
  preparing: 'active',
};

export function listLocalFileChanges(
  run: AgentRunDTO,
  changes: readonly AgentFileChangeDTO[],
): LocalFileChange[] {
  // An empty terminal id counts as local.
  return changes
    .filter(({ terminalId }) => terminalId === '' || terminalId.startsWith('local:'))
    .map(({ id, path, status }) => {
      // Once the run is over, a change still in preparation would look active for good, so it
      // turns into unknown with the tone warning.
      const state = status === 'preparing' && isFinished(run) ? 'unknown' : status;
      return {
        id,
        path,
        tone: CHANGE_TONES[state] ?? 'done',
        label: stateText('aiAgentPanel.audit.changesStates', state),
      };
    });
}

/** One that this program doesn't know yet stands as it is. */
function stateText(
  table: `aiAgentPanel.audit.${'states' | 'decisions' | 'changesStates'}`,
  state: string,
): string {
  const path = `${table}.${state}`;
  return hasText(path) ? t(path) : state;
}
