/** The person's own way back from what the agent did to a file. It needs no model, and no permission of a run. */
import { say } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';
import type { AgentRemoteResourceRef, AgentResourceRef } from '../../../types/agent_resource';
import type { AgentToolResult } from '../../../types/agent_tool_result';
import { parseJson } from '../../parse_json';
import { tellLogin } from '../../place';
import { nativeFileErrorCode } from '../machine/files/error_codes';
import { takeBackHere } from '../machine/files/person_rollback';
import { reachGuestOf, takeBackInGuest } from '../machine/wsl/files/person_rollback';
import { LocalAgentContextError, localAgentContextErrorCode } from '../policy/local_errors';
import { parseOptionalStoredAgentResourceRef } from '../policy/resource_refs';
import { agentStore } from '../records/agent_store';
import { isUnwritable } from '../records/database';
import {
  type AgentFileChangeRow,
  AgentFileChangeStore,
  isInDistribution,
  isNewFile,
} from '../records/file_changes';
import { versioned } from '../records/page_records';
import { reasonOfExit, tellRefusedRollback } from '../records/refused_rollback';
import { AgentRefusal } from '../refusal';
import { resolveBoundAgentResourceSnapshots } from '../resources/bound_resources';
import { CallLogins } from '../resources/call_logins';
import { onSite, requireRealPath } from '../resources/ftp_files';
import { putBack } from '../resources/ftp_way_back';
import { createCurrentAgentExecutionRouter } from '../resources/router';
import { assertSamePlace, savedNameOf } from '../resources/saved_connections';
import { rollBackOnServer } from '../tools/server/file_rollback';
import { listAllConversationRunIds } from '../upkeep/run_deletion';

/**
 * Files that nobody can put back any more once these conversations are deleted, each with the name of its
 * server.
 */
export function listRestorableFiles(conversationIds: unknown) {
  // Anything but an array counts as no conversations. Each id is expanded to its runs, because
  // changes are recorded by run.
  const ids = Array.isArray(conversationIds) ? conversationIds.map(String) : [];
  const changes = new AgentFileChangeStore().listRestorable(ids.flatMap(listAllConversationRunIds));
  const files = changes
    .filter((change) => !isNewFile(change))
    .map((change) => {
      const { terminalId: connectionId, place, path } = change;
      // A terminal id decides first, then an FTP target. A change with neither was made on this
      // machine and is listed by its path alone.
      const ref = connectionId ? ({ kind: 'terminal', connectionId } as const) : siteOf(change);
      if (!ref) return path;
      // A connection that is no longer saved has no name, so the login recorded with the change
      // stands in, and failing that the bare id.
      return `${savedNameOf(ref) ?? (place ? tellLogin(place) : ref.connectionId)}: ${path}`;
    });
  // A file that was changed three times gives the same text three times and is listed once.
  return versioned({ items: [...new Set(files)] });
}

/**
 * Resolves only if the change was taken back. The FTP way throws its own errors, while the other
 * two return a result whose failure is turned into an error here.
 */
export async function takeBackChange(id: unknown): Promise<void> {
  const change = new AgentFileChangeStore().requireForPerson(id);
  const { path } = change;
  // Must come before the choice by terminalId below, which would treat a change without one as
  // made on this machine.
  const site = siteOf(change);
  if (site) return takeBackOnSite(change, site.connectionId);
  const result = await (change.terminalId ? takeBackOnServer(change) : takeBackOnThisMachine(change));
  if (!result.ok) throw refusalOf(result, path);
}

/** The FTP server that a change was made on. Undefined for a change anywhere else. */
function siteOf({ targetRef }: AgentFileChangeRow): AgentRemoteResourceRef | undefined {
  const ref = parseOptionalStoredAgentResourceRef(targetRef ?? '');
  return ref?.kind === 'ftp' ? ref : undefined;
}

async function takeBackOnSite(change: AgentFileChangeRow, connectionId: string): Promise<void> {
  // Checked before any login is opened: the saved connection may have been edited since and lead
  // elsewhere, where the same path would be another file.
  assertSamePlace('ftp', connectionId, change.place);
  // Nobody keeps this controller, so its signal never fires and the person's undo is not cancelled
  // halfway.
  const logins = new CallLogins({ signal: new AbortController().signal });
  try {
    await onSite({ connectionId, logins }, async (commands) => {
      // The path is checked over the same connection, before putBack writes to it.
      await requireRealPath(commands, change.path);
      await putBack(commands, change);
    });
  } finally {
    await logins.close();
  }
}

function takeBackOnThisMachine(change: AgentFileChangeRow): Promise<AgentToolResult> {
  const { signal } = new AbortController();
  // Reaching the distribution is part of the chain, so a failure there ends in the same catch as a
  // failed rollback.
  const takenBack = isInDistribution(change)
    ? reachGuestOf(change, signal).then((guest) => takeBackInGuest(guest, change, signal))
    : takeBackHere(change, signal);
  // Other errors become a failed result, so that takeBackChange can word them through refusalOf
  // like those from a server.
  return takenBack.catch((error) => {
    // This error comes before anything was done.
    if (isUnwritable(error)) throw error;
    return {
      ok: false,
      error: nativeFileErrorCode(error),
    };
  });
}

/**
 * Works as the user that the agent was on the server: a file that only root may write needs root once more.
 */
async function takeBackOnServer(change: AgentFileChangeRow): Promise<AgentToolResult> {
  const { id: changeId, terminalId, runId, toolCallId } = change;
  const targetRef: AgentResourceRef = { kind: 'terminal', connectionId: terminalId };
  // Without a saved connection there is no name to show, so the message falls back on the id.
  if (savedNameOf(targetRef) === undefined)
    throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_RESOURCE_GONE', { name: terminalId }));
  const boundResources = await resolveBoundAgentResourceSnapshots([targetRef]);
  // Whether root is needed is read from the arguments of the call that made the change. Only a
  // stored asRoot of exactly true counts; a call that is gone or can't be parsed means no root.
  const args = parseJson(agentStore().getToolCall(runId, toolCallId)?.arguments ?? '');
  const executionRouter = createCurrentAgentExecutionRouter();
  const { signal } = new AbortController();
  // The run and call ids are blank because this undo belongs to no run; the change is named by
  // changeId alone.
  const call = {
    ...{ runId: '', toolCallId: '', terminalId, targetRef, boundResources, executionRouter, signal },
    requiredCapabilities: ['file.write.atomic'] as const,
    asRoot: isPlainRecord(args) && args.asRoot === true,
  };
  try {
    // The await is needed: with a bare return, the finally block would end the call while the
    // rollback was still going on.
    return await rollBackOnServer(call, { changeId });
  } finally {
    await executionRouter.endCall(call);
  }
}

function refusalOf({ error = '', data }: AgentToolResult, path: string): Error {
  const execution = isPlainRecord(data) && isPlainRecord(data.execution) ? data.execution : {};
  // A reason found in the exit code goes before the error of the result, which is only used when
  // the exit code gives none.
  const told = tellRefusedRollback(path, reasonOfExit(execution.exitCode) ?? error);
  // Text that comes back unchanged means that there was no wording for this rollback, so the error
  // is treated as a code.
  if (told === error) return new LocalAgentContextError(localAgentContextErrorCode(error));
  return new AgentRefusal('AGENT_INVALID_STATE', told);
}
