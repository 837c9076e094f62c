import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { isPlainRecord } from '../../../../rules/records';
import type { AgentResourceRef } from '../../../../types/agent_resource';
import type { AgentToolCallStatus } from '../../../../types/agent_tool_call';
import { parseJson } from '../../../parse_json';
import { hostOf } from '../../../place';
import { isWithin } from '../../policy/own_folders';
import {
  agentResourceRefKey,
  parseAgentResourceRef,
  parseOptionalStoredAgentResourceRef,
} from '../../policy/resource_refs';
import { AgentFileChangeStore } from '../../records/file_changes';
import type { AgentToolCallRow } from '../../records/tool_call_store';
import { NoRoot } from '../../resources/no_root';
import type { AgentTool, PathUse, UnaskedChange } from '../../tools/tool';
import { findUnaskedChanges, onThisMachine } from '../../tools/unasked_changes';
import type { ActiveRun } from '../active_run';
import { toolContextOf } from './admitted_call';
import { ENDED } from './call_end';
import { CallLifetime } from './call_lifetime';
import { prepareCall, withPlainPaths } from './prepare';
import type { PreparedCall } from './prepared_call';
import { noteNoRoot } from './root_refused';

/**
 * Adds to a call what the person has to know of the place where it would act. Looking changes nothing there.
 */
export async function lookFirst(run: ActiveRun, prepared: PreparedCall): Promise<PreparedCall> {
  const { call, tool, localCall, arguments: args } = prepared;
  if (!localCall && wouldTell(prepared)) return prepared;
  const lifetime = new CallLifetime(run.signal, tool.timeoutMs);
  try {
    const changes = unaskedChanges(run, prepared);
    if (localCall) {
      const { signal } = lifetime;
      const isCommand = tool.localExecutionClass === 'arbitrary_command';
      const found = isCommand
        ? await findUnaskedChanges(changes, args.command, onThisMachine(localCall, signal))
        : await localCall.look?.(signal);
      return found ? { ...prepared, call: { ...call, found } } : prepared;
    }
    const mayTell = (ref: AgentResourceRef) => isToldAnyway(prepared, ref);
    const context = {
      ...toolContextOf(run, prepared, lifetime),
      ...{ unaskedChanges: changes, mayTell, isExposed: prepared.exposedTo !== undefined },
      isUnasked: prepared.permissionMode === 'auto',
    };
    const found = await tool.look?.(context, args);
    return found ? await prepareCall(run, { ...call, found }) : prepared;
  } catch (error) {
    if (error instanceof NoRoot) noteNoRoot(run, prepared);
    throw lifetime.end === 'timed_out' ? new Refusal(say(ENDED.timed_out)) : error;
  } finally {
    await run.dependencies.executionRouter.endCall(lifetime);
    lifetime.cancel();
  }
}

/**
 * Whether looking would tell a machine too much before the yes. A command is never sent ahead, so looking on
 * its machine tells nothing. A call on two machines looks at the source first.
 */
function wouldTell(prepared: PreparedCall): boolean {
  const { tool, targetRef, arguments: args } = prepared;
  if (!targetRef || args.command !== undefined) return false;
  const [first] = tool.refs ?? [];
  return !isToldAnyway(prepared, first ? parseAgentResourceRef(args[first], first) : targetRef);
}

const isToldAnyway = ({ exposedTo }: PreparedCall, ref: AgentResourceRef): boolean =>
  !exposedTo || exposedTo.includes(agentResourceRefKey(ref));

const CHANGES: readonly PathUse[] = ['write', 'replace', 'entry'];

/**
 * So many tasks of the conversation are looked through: an earlier one may have written a script that this
 * one runs. Reading each stored call takes time.
 */
const MAX_TASKS = 20;

const runsCommands = (tool: AgentTool | undefined): boolean =>
  tool?.requiredCapabilities?.includes('command.exec') === true;

/**
 * Finds the changes on the machine of the call that nobody was asked about, whichever connection leads there.
 * For a command these are all changes, as it could run any file; for a move, only those to what is moved,
 * perhaps to where it is run. A change of an earlier task has with it what the person has seen ahead of other
 * commands, and needn't be shown again while it is the same.
 */
function unaskedChanges(run: ActiveRun, { targetRef, tool, arguments: args }: PreparedCall): UnaskedChange[] {
  const { oldPath } = args;
  if (typeof oldPath === 'string')
    return allUnaskedChanges(run, targetRef).filter(({ path }) => isWithin(path, oldPath));
  return runsCommands(tool) ? allUnaskedChanges(run, targetRef) : [];
}

function allUnaskedChanges(run: ActiveRun, targetRef: AgentResourceRef | undefined): UnaskedChange[] {
  if (!targetRef) return [];
  const { store, tools } = run.dependencies;
  const isThere = sameMachineAs(run, targetRef);
  const asked = new Map(
    run.checkpoint.messages.flatMap(({ toolCalls = [] }) => toolCalls.map((call) => [call.id, call])),
  );
  const runIds = store.listRunIds(run.request.run.conversationId, MAX_TASKS).reverse();
  const rows = runIds.flatMap((runId) => store.listWeightyCalls(runId));
  const recorded = new Map(
    new AgentFileChangeStore()
      .listOfRuns(runIds)
      .map(({ runId, toolCallId, path }) => [runId + toolCallId, path]),
  );
  const seen = rows.flatMap((row) =>
    row.approval === 'approved' && runsCommands(tools.get(row.toolName)) ? shownWith(row) : [],
  );
  const changes: UnaskedChange[] = [];
  for (const row of rows) {
    const { runId, callId, toolName, approval } = row;
    const ref = parseOptionalStoredAgentResourceRef(row.targetRef);
    if (!ref || !isThere(ref) || !mayHaveChanged(row)) continue;
    const isEarlier = runId !== run.id;
    // Stored arguments lack what looks like a secret. On this machine they are used all the same, since the
    // paths that the model has written there can be relative.
    const isStored = isEarlier || ref.kind === 'local';
    const written = parseJson(isStored ? row.arguments : (asked.get(callId)?.arguments ?? ''));
    if (!isPlainRecord(written)) continue;
    const { paths = {} } = tools.get(toolName) ?? {};
    const args = withPlainPaths({ paths }, written);
    followMove(changes, args);
    if (approval !== 'not_required') continue;
    const ownPath = recorded.get(runId + callId);
    for (const [argument, use] of Object.entries(paths)) {
      const path = ownPath ?? args[argument];
      if (!CHANGES.includes(use) || typeof path !== 'string') continue;
      const asRoot = args.asRoot === true;
      const mayBeOther = use === 'replace' && !ownPath;
      changes.push({ ref, path, asRoot, runId, mayBeOther, ...(isEarlier && { seen }) });
    }
  }
  return changes;
}

/** When a folder is moved, the changed files in it get new paths. */
function followMove(changes: UnaskedChange[], { oldPath, newPath }: Record<string, unknown>): void {
  if (typeof oldPath !== 'string' || typeof newPath !== 'string') return;
  for (const change of changes.filter(({ path }) => isWithin(path, oldPath))) {
    change.path = newPath + change.path.slice(oldPath.length);
    change.mayBeOther = true;
  }
}

/** What the person was shown with a command: the digests of texts, and the paths of other files. */
function shownWith(row: AgentToolCallRow): string[] {
  const args = parseJson(row.arguments);
  const changed = isPlainRecord(args) && isPlainRecord(args.found) ? args.found.changed : undefined;
  const files = Array.isArray(changed) ? changed.filter(isPlainRecord) : [];
  return files.map(({ sha256, path }) => String(sha256 ?? path));
}

/** Whether a call may have changed something. The output of a failed one says so, or names the way back. */
const mayHaveChanged = ({ status, output }: AgentToolCallRow): boolean =>
  status === 'failed' ? /"status":"unknown"|"changeId":/.test(output) : !NOT_BEGUN.includes(status);

const NOT_BEGUN: readonly AgentToolCallStatus[] = ['pending', 'waiting_approval', 'denied', 'cancelled'];

/**
 * Over FTP a server can have another name, and other paths. So what was written there may lie on any server of the
 * task.
 */
function sameMachineAs(run: ActiveRun, target: AgentResourceRef): (ref: AgentResourceRef) => boolean {
  const hosts = new Map(
    run.checkpoint.boundResources.map(({ ref, machine }) => [
      agentResourceRefKey(ref),
      machine && hostOf(machine),
    ]),
  );
  const key = agentResourceRefKey(target);
  const host = hosts.get(key);
  return (ref) => {
    const other = agentResourceRefKey(ref);
    const mayBeThere = ref.kind === 'ftp' && target.kind === 'terminal';
    return other === key || mayBeThere || (Boolean(host) && hosts.get(other) === host);
  };
}
