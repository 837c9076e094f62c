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

/** A file that a call will change or has changed. */
interface ShownChange {
  path: string;
  /** The difference between the old and the new text; undefined when the file can't be shown as text. */
  parts: ComparedPart[] | undefined;
}

interface Parameter {
  /** The name in the person's language, or the technical one if this program doesn't know the parameter. */
  name: string;
  value: string;
}

/** A call of a tool that waits for the person's approval, with everything that it will do. */
export interface AskedCall {
  isLocal: boolean;
  /** The machine, and the user who logs in there. */
  target: string;
  path: string;
  /** Why the agent needs this tool and no other. */
  reason: string;
  /** What the call does on this machine; empty for servers. */
  impact: string;
  command: string | undefined;
  /** The whole new text of a file; undefined when `changes` shows it. */
  content: string | undefined;
  changes: ShownChange[];
  /** The changes were made earlier in the same conversation, without an approval of their own. */
  areUnasked: boolean;
  /** All other parameters of the call. */
  parameters: Parameter[];
  /**
   * Everything about the call is known. If a part was lost when the program ended, the call can't be
   * approved.
   */
  isWhole: boolean;
}

/**
 * Tools for this machine. Only a summary of their arguments is stored, so the texts that they need come with
 * the preview.
 */
const LOCAL_TOOLS: Record<string, { impact?: TextPath; needs?: 'command' | 'content' }> = {
  local_command_exec: { impact: 'aiAgentPanel.approval.commandImpact', needs: 'command' },
  local_file_write_atomic: { impact: 'aiAgentPanel.approval.writeImpact', needs: 'content' },
  local_file_rollback: { impact: 'aiAgentPanel.approval.rollbackImpact' },
  local_file_delete: { impact: 'aiAgentPanel.approval.deleteImpact' },
  native_file_create: { impact: 'aiAgentPanel.approval.createImpact' },
};

/** Fields of the summary that are shown when the preview doesn't have them. */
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

/** Reads what an approval is about; `files` have their texts loaded already. */
export function readAskedCall(approval: AgentApprovalDTO, files: readonly ShownFile[] = []): AskedCall {
  const { targetRef, runId } = approval;
  const isLocal = targetRef !== null && isLocalTarget(targetRef);
  const target = targetRef ? machineLabel(targetRef, runId) : '';
  return { isLocal, target, ...(isLocal ? readLocal(approval) : readRemote(approval, files)) };
}

/** Facts about the target's present state that are shown to the person. */
const FACTS = [
  ...['program', 'user', 'sizeBytes', 'modifiedAt', 'replacedBytes', 'replacedAt', 'lostForGood'],
  ...['harm', 'homeOf', 'status', 'image', 'packages'],
];

/**
 * Formats sizes and times as lists of files show them, in local time, so that the person can compare the two.
 */
function factText(name: string, value: unknown): unknown {
  if (name.endsWith('Bytes') && typeof value === 'number') return formatByteSize(value);
  // Some servers tell times in a form of their own, which stays as it is.
  const isExact = name.endsWith('At') && typeof value === 'string' && value.endsWith('Z');
  return isExact ? dayjs(value).format('YYYY-MM-DD HH:mm:ss') : value;
}

type CallDetails = Omit<AskedCall, 'isLocal' | 'target'>;

function readRemote({ arguments: args, runId }: AgentApprovalDTO, files: readonly ShownFile[]): CallDetails {
  const { texts, others } = takeTexts(nameMachines(args, runId));
  const { targetRef: _, found, ...rest } = others;
  const facts = recordOf(found);
  // The operations of a patch are all visible in the change that they make to the file.
  if (files.length > 0) delete rest.operations;
  const areUnasked = facts.changed !== undefined;
  // A call that undoes a change has only the change's id, so the file's path comes from the findings.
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

/**
 * Compares the files' old and new texts. When there are changes to show, the new text as a whole is left out.
 */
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
  // The summary leaves out what looks like a secret. Its path is used only without a preview, when the call
  // can't be approved any more.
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

/** Separates the arguments that are shown as texts of their own from all others. */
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
    // For a command, the path is the folder in which it runs. Any other path among its arguments has no
    // effect.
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

/** Replaces references to machines by the names that the person knows. */
function nameMachines(args: Record<string, unknown>, runId: string): Record<string, unknown> {
  return JSON.parse(JSON.stringify(args, (_, part) => (isRef(part) ? machineLabel(part, runId) : part)));
}

function valueText(value: unknown): string {
  if (typeof value === 'boolean') return t(`localWorkspace.files.properties.${value ? 'yes' : 'no'}`);
  return typeof value === 'string' ? value : JSON.stringify(value, null, 2);
}
