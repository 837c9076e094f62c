import dayjs from 'dayjs';
import type { AgentApprovalDTO } from '../../../types/agent_contract';
import type { ShownFile } from '../../../types/agent_findings';
import { hasText, t } from '../../locales';
import type { TextPath } from '../../locales/paths';
import { isLocalTarget } from '../../stores/agent_session/run_phase';
import { formatByteSize } from '../../widgets/format_byte_size';
import { machineLabel } from '../resource_label';
import { type ComparedPart, compareTexts } from './compare_texts';
import { isRef, recordOf, textOf } from './run_steps';
import { PARAMETER_NAMES } from './shared_names';

/** What becomes of a file, or has become of it. */
interface ShownChange {
  path: string;
  /** Undefined for what can't be shown as a text. */
  parts: ComparedPart[] | undefined;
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
  /** The whole new text of a file, where nothing is known of what it replaces. */
  content: string | undefined;
  changes: ShownChange[];
  /** They were made by the same conversation, before this call. */
  areUnasked: boolean;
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

/** `files` with their texts. */
export function readAskedCall(approval: AgentApprovalDTO, files: readonly ShownFile[] = []): AskedCall {
  const { targetRef, runId } = approval;
  const isLocal = targetRef !== null && isLocalTarget(targetRef);
  const target = targetRef ? machineLabel(targetRef, runId) : '';
  return { isLocal, target, ...(isLocal ? readLocal(approval) : readRemote(approval, files)) };
}

/** What the person is told of the state in which the call would find its target. */
const FACTS = [
  ...['program', 'user', 'sizeBytes', 'modifiedAt', 'replacedBytes', 'replacedAt', 'lostForGood'],
  ...['homeOf', 'status', 'image', 'packages'],
];

/** As file lists show it: whoever compares the two has local times there. */
function factText(name: string, value: unknown): unknown {
  if (name.endsWith('Bytes') && typeof value === 'number') return formatByteSize(value);
  // Some servers tell times in words of their own.
  const isExact = name.endsWith('At') && typeof value === 'string' && value.endsWith('Z');
  return isExact ? dayjs(value).format('YYYY-MM-DD HH:mm:ss') : value;
}

type CallDetails = Omit<AskedCall, 'isLocal' | 'target'>;

function readRemote({ arguments: args, runId }: AgentApprovalDTO, files: readonly ShownFile[]): CallDetails {
  const { texts, others } = takeTexts(nameMachines(args, runId));
  const { targetRef: _, found, ...rest } = others;
  const facts = recordOf(found);
  // All of a patch is seen in what it makes of its file.
  if (files.length > 0) delete rest.operations;
  const areUnasked = facts.changed !== undefined;
  // The id of a change alone doesn't name its file.
  const [changed] = areUnasked ? [] : files;
  const place = texts.command === undefined ? changed?.path : t('aiAgentPanel.approval.homeFolder');
  return {
    ...texts,
    path: texts.path || (place ?? ''),
    impact: '',
    areUnasked,
    ...compareFiles(files, texts.content),
    parameters: listParameters({
      ...rest,
      ...Object.fromEntries(
        FACTS.filter((name) => facts[name] !== '').map((name) => [name, factText(name, facts[name])]),
      ),
    }),
    isWhole: true,
  };
}

/** With the change in sight, the new text as a whole says no more. */
function compareFiles(
  files: readonly ShownFile[],
  content: string | undefined,
): Pick<CallDetails, 'changes' | 'content'> {
  const changes = files.map(({ path, before = '', after = content }) => ({
    path,
    parts: after === undefined ? undefined : compareTexts(before, after),
  }));
  return { changes, content: changes.length > 0 ? undefined : content };
}

function readLocal({ toolName, arguments: args, localPreview }: AgentApprovalDTO): CallDetails {
  const { impact, needs } = LOCAL_TOOLS[toolName] ?? {};
  const preview = recordOf(localPreview);
  const { texts, others } = takeTexts(preview);
  const { files, ...rest } = others;
  // The summary has lost what looks like a secret, so it only tells of a call that can't be allowed any more.
  const path = texts.path || textOf(args.path ?? args.cwd);
  const kept = Object.entries(args).filter(
    ([name, value]) => value !== path && SUMMARY.includes(name) && !Object.hasOwn(preview, name),
  );
  return {
    ...texts,
    path,
    impact: impact ? t(impact) : '',
    areUnasked: texts.command !== undefined,
    ...compareFiles(Array.isArray(files) ? files : [], texts.content),
    parameters: listParameters({ ...Object.fromEntries(kept), ...rest }),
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
      const path = PARAMETER_NAMES[key] ?? `agentParameters.${key}`;
      return { name: hasText(path) ? t(path) : key, value: valueText(value) };
    });
}

/** With what people know the machines by in place of their ids. */
function nameMachines(args: Record<string, unknown>, runId: string): Record<string, unknown> {
  return JSON.parse(JSON.stringify(args, (_, part) => (isRef(part) ? machineLabel(part, runId) : part)));
}

function valueText(value: unknown): string {
  if (typeof value === 'boolean') return t(`localWorkspace.files.properties.${value ? 'yes' : 'no'}`);
  return typeof value === 'string' ? value : JSON.stringify(value, null, 2);
}
