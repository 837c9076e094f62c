/*
 * Takes back a recorded change to a file on a server, by restoring the old content or deleting a
 * file that the change had created. The model passes only a `changeId`; the path, the backup and
 * the digests come from the stored record. The look shows the difference, and `rollBackOnServer`
 * runs the script and notes the outcome in the record. Both go through `requireChange`, which ties
 * a change to the server it was made on.
 */
import { messageOf, Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { isPlainRecord } from '../../../../rules/records';
import type { AgentFileChangeStatus } from '../../../../types/agent_file_change';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { type AgentFileChangeRow, AgentFileChangeStore, oldDigestOf } from '../../records/file_changes';
import { reasonOfExit } from '../../records/refused_rollback';
import { assertSamePlace } from '../../resources/saved_connections';
import { showFile } from '../findings';
import { schemaOf } from '../schema';
import { buildAtomicFileRollbackCommand, copyPathOf, NO_FILE, requireChangeId } from './file_write_script';
import { complaintOf, executeAgentCommand, type ServerCall, serverTool } from './server_tool';
import { readShownText } from './whole_text';

export const fileRollbackTool = serverTool({
  definition: {
    name: 'file_rollback',
    description: '撤销一次文件写入：恢复旧内容，新建的文件则删除。此后文件又被改动时拒绝。',
    parameters: schemaOf(
      {
        changeId: { type: 'string', description: 'file_write_atomic 或 file_patch_atomic 返回的 changeId' },
      },
      ['changeId'],
    ),
  },
  paths: {},
  // The arguments name no path, so it is looked up in the record. Without a usable target there is
  // nothing to look up, and the result is undefined.
  pathBehind: ({ changeId, targetRef }) =>
    isPlainRecord(targetRef)
      ? new AgentFileChangeStore().getLocalChange(String(changeId), String(targetRef.connectionId))?.path
      : undefined,
  version: '1.0.0',
  risk: 'write',
  timeoutMs: 25_000,
  capability: 'file.write.atomic',
  async look(context, args) {
    const { path, backupPath, ...change } = requireChange(context, args);
    const now = await readShownText(context, path);
    // The change had created the file, so taking it back leaves nothing, shown as an empty text.
    if (oldDigestOf(change) === NO_FILE)
      return { files: [await showFile(context, { path, before: now?.content, after: '' })] };
    // If the file already holds the old content, nothing more is read. Otherwise the backup is
    // read, and if that fails, the copy at the other path; if that fails too, the look fails.
    const old =
      now?.sha256 === oldDigestOf(change)
        ? now
        : await readShownText(context, backupPath).catch(() =>
            readShownText(context, copyPathOf(path, backupPath)),
          );
    // If one of the texts can't be shown, the card has only the path.
    const texts = now && old && { before: now.content, after: old.content };
    return { files: [await showFile(context, { path, ...texts })] };
  },
  execute: rollBackOnServer,
});

/**
 * Takes a change back only while the file still holds what the change has written. What somebody else has
 * written since stays.
 */
export async function rollBackOnServer(
  context: ServerCall,
  args: Record<string, unknown>,
): Promise<AgentToolResult> {
  const store = new AgentFileChangeStore();
  // Stands ahead of the `try`, so a change that can't be rolled back from here is refused without
  // an outcome being written to its record.
  const change = requireChange(context, args);
  const { id: changeId } = change;
  // The record keeps `reason`, while the caller gets `error`. They differ only where the script
  // itself has failed.
  const failed = (
    status: AgentFileChangeStatus,
    error: string,
    data?: object,
    reason = error,
  ): AgentToolResult => {
    store.markRollbackOutcome(change, context, status, reason);
    return { ok: false, error, ...(data && { data }) };
  };
  try {
    const { path, backupPath, appliedSha256 } = change;
    const restoredSha256 = oldDigestOf(change);
    const command = buildAtomicFileRollbackCommand(path, backupPath, appliedSha256, restoredSha256);
    const execution = await executeAgentCommand(context, command, { timeoutMs: 20_000, runsToEnd: true });
    const data = { changeId, execution };
    // Has to be checked first: the status line may be in the part that was cut off, so its absence
    // would not prove a failure.
    if (execution.truncated) return failed('rollback_unknown', say('AGENT_ROLLBACK_TRUNCATED'), data);
    // Exit code 0 alone isn't enough; the script must also have printed that it rolled the file
    // back.
    if (execution.exitCode !== 0 || !execution.stdout.includes('status=rolled_back'))
      return failed('rollback_failed', complaintOf(execution), data, reasonOfExit(execution.exitCode));
    store.markRollbackOutcome(change, context, 'rolled_back');
    return { ok: true, data: { changeId, path, restoredSha256 } };
  } catch (error) {
    // An error can also come after the script has begun its work, for example when the connection
    // drops, so the outcome is noted as unknown and not as failed.
    return failed('rollback_unknown', messageOf(error), { changeId, status: 'rollback_unknown' });
  }
}

function requireChange({ terminalId }: ServerCall, args: Record<string, unknown>): AgentFileChangeRow {
  const changeId = requireChangeId(args.changeId);
  if (!terminalId) throw new Refusal(say('AGENT_NO_SERVER'));
  const change = new AgentFileChangeStore().getForRollback(changeId, terminalId);
  // The same `terminalId` may have been pointed at another server since, so the place stored with
  // the change is compared as well.
  assertSamePlace('terminal', terminalId, change.place);
  return change;
}
