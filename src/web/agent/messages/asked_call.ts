import type { AgentApprovalDTO } from '../../../types/agent_contract';
import { hasText, t } from '../../locales';
import type { TextPath } from '../../locales/paths';
import { isLocalTarget } from '../../stores/agent_session/run_phase';
import { machineLabel } from '../resource_label';
import { type ComparedPart, compareTexts } from './compare_texts';
import { isRef, recordOf, textOf } from './run_steps';

/** One place in a file that a call changes. */
export interface Replacement {
  parts: ComparedPart[];
  /** At how many places. */
  count: number;
}

interface Parameter {
  /** In the person's words; one that this program doesn't know stands as it is. */
  name: string;
  value: string;
}

/** A call that waits for the person, with all that it will do. */
export interface AskedCall {
  isLocal: boolean;
  /** The machine, and who logs in there. */
  target: string;
  path: string;
  /** Why no other tool would do. */
  reason: string;
  /** What the call means on this machine. */
  impact: string;
  command: string | undefined;
  /** The whole new text of a file. */
  content: string | undefined;
  replacements: Replacement[];
  /** What else was given to the tool. */
  parameters: Parameter[];
  /** All of it is known. What was lost with the program's last end can't be agreed to. */
  isWhole: boolean;
}

/** On this machine only a summary of a call is kept, so these come with the preview. */
const LOCAL_TOOLS: Record<string, { impact?: TextPath; needs?: 'command' | 'content' }> = {
  local_command_exec: { impact: 'aiAgentPanel.approval.commandImpact', needs: 'command' },
  local_file_write_atomic: { impact: 'aiAgentPanel.approval.writeImpact', needs: 'content' },
  local_file_rollback: { impact: 'aiAgentPanel.approval.rollbackImpact' },
  local_file_delete: { impact: 'aiAgentPanel.approval.deleteImpact' },
  native_file_create: { impact: 'aiAgentPanel.approval.createImpact' },
};

/** Of the summary, what the preview doesn't show anyway. */
const SUMMARY = [
  'path',
  'cwd',
  'expectedSha256',
  'changeId',
  'mode',
  'timeoutMs',
  'maxOutputChars',
  'offset',
  'limit',
  'query',
  'maxDepth',
  'maxMatches',
];

export function readAskedCall(approval: AgentApprovalDTO): AskedCall {
  const { targetRef, runId } = approval;
  const isLocal = targetRef !== null && isLocalTarget(targetRef);
  const target = targetRef ? machineLabel(targetRef, runId) : '';
  return { isLocal, target, ...(isLocal ? readLocal(approval) : readRemote(approval)) };
}

type CallDetails = Omit<AskedCall, 'isLocal' | 'target'>;

function readRemote({ arguments: args, runId }: AgentApprovalDTO): CallDetails {
  const { texts, others } = takeTexts(nameMachines(args, runId));
  const { targetRef: _, operations, ...rest } = others;
  const replacements = readReplacements(operations);
  const isElsewhere = texts.command === undefined || texts.path !== '';
  return {
    ...texts,
    path: isElsewhere ? texts.path : t('aiAgentPanel.approval.homeFolder'),
    impact: '',
    replacements: replacements ?? [],
    parameters: listParameters(replacements ? rest : { ...rest, operations }),
    isWhole: true,
  };
}

function readLocal({ toolName, arguments: args, localPreview }: AgentApprovalDTO): CallDetails {
  const { impact, needs } = LOCAL_TOOLS[toolName] ?? {};
  const preview = recordOf(localPreview);
  const { texts, others } = takeTexts(preview);
  // The summary has lost what looks like a secret, so it only tells of a call that can't be allowed any more.
  const path = texts.path || textOf(args.path ?? args.cwd);
  const kept = Object.entries(args).filter(
    ([name, value]) => value !== path && SUMMARY.includes(name) && !Object.hasOwn(preview, name),
  );
  return {
    ...texts,
    path,
    impact: impact ? t(impact) : '',
    replacements: [],
    parameters: listParameters({ ...Object.fromEntries(kept), ...others }),
    isWhole: texts.path !== '' && (!needs || texts[needs] !== undefined),
  };
}

/** What people read as a text of its own, and all else. */
function takeTexts(args: Record<string, unknown>) {
  const others = { ...args };
  const take = (name: string): string | undefined => {
    const value = others[name];
    if (typeof value !== 'string') return undefined;
    delete others[name];
    return value;
  };
  const command = take('command');
  const texts = {
    // A command has its folder in the place of a path, and runs in no other, whatever else it was given.
    path:
      (command === undefined ? (take('path') ?? take('destinationPath')) : undefined) ?? take('cwd') ?? '',
    reason: take('missingCapability') ?? '',
    command,
    content: take('content'),
  };
  return { texts, others };
}

function listParameters(args: Record<string, unknown>): Parameter[] {
  return Object.entries(args)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => {
      const path = `agentParameters.${key}`;
      return { name: hasText(path) ? t(path) : key, value: valueText(value) };
    });
}

/** With what people know the machines by in place of their ids. */
function nameMachines(args: Record<string, unknown>, runId: string): Record<string, unknown> {
  return JSON.parse(JSON.stringify(args, (_, part) => (isRef(part) ? machineLabel(part, runId) : part)));
}

const valueText = (value: unknown): string =>
  typeof value === 'string' ? value : JSON.stringify(value, null, 2);

/** Undefined for what isn't a list of them. */
function readReplacements(operations: unknown): Replacement[] | undefined {
  if (!Array.isArray(operations)) return undefined;
  const read = operations.map(recordOf).map(({ find, replace, expectedCount = 1 }) => {
    const isRead =
      typeof find === 'string' && typeof replace === 'string' && typeof expectedCount === 'number';
    return isRead ? { parts: compareTexts(find, replace), count: expectedCount } : undefined;
  });
  return read.every((one) => one !== undefined) ? read : undefined;
}
