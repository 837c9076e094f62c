/*
 * Takes back one recorded change by comparing what the file holds now with the digests in its
 * record. A created file is removed, a file that already has its old content is only recorded as
 * taken back, and otherwise the backup is restored.
 */
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { removeLocalTarget } from '../../../local_file/native_changes';
import { parseJson } from '../../../parse_json';
import { asLocalTarget } from '../../policy/local_target';
import { type AgentFileChangeRow, AgentFileChangeStore, oldDigestOf } from '../../records/file_changes';
import { BoundNode, changed } from './bound_node';
import { readFacts } from './change_facts';
import { readWhole } from './reading';
import { type RecordedCall, recordRollback } from './recorded_change';
import { findBackup, readBoth, restore } from './rollback';

/**
 * The person takes back what the agent did to a file of this machine, whatever the agent may do by now. What somebody else
 * has changed since stays.
 */
export async function takeBackHere(row: AgentFileChangeRow, signal: AbortSignal): Promise<AgentToolResult> {
  const target = asLocalTarget(parseJson(row.targetRef ?? ''));
  const facts = readFacts(row);
  if (!target || !facts) throw changed();
  const node = await BoundNode.look(row.path, signal);
  // No run stands behind this call, so its ids are empty and its `assertCurrent` never objects.
  const context = { runId: '', operationId: '', snapshot: { target }, assertCurrent() {} };
  const call = { context, store: new AgentFileChangeStore(), path: row.path, node };
  if (facts.operation === 'create') return removeNew(call, row, signal);
  const isBack = node.info && (await readWhole(node, signal)).sha256 === oldDigestOf(row);
  // If a write left the content as it was, both digests are equal and the content can't show
  // whether it was taken back, so this shortcut is skipped.
  if (isBack && row.appliedSha256 !== oldDigestOf(row)) return recordRollback(call, row, async () => DONE);
  const backup = await findBackup(row, signal);
  const check = async () => node.assertCurrent();
  return restore(call, row, await readBoth(node, backup, row, signal), { signal, check });
}

const DONE = { status: 'done', facts: {}, told: {} } as const;

async function removeNew(
  { node, ...call }: RecordedCall & { node: BoundNode },
  row: AgentFileChangeRow,
  signal: AbortSignal,
): Promise<AgentToolResult> {
  // Other content is refused before anything is recorded. A file that is already gone passes, and
  // the rollback is recorded without a removal.
  if (node.info && (await readWhole(node, signal)).sha256 !== row.appliedSha256) throw changed();
  return recordRollback(call, row, async () => {
    try {
      if (node.info) await removeLocalTarget(node.path, node.identity, signal);
      return DONE;
    } catch (error) {
      // Returned, not thrown, so that `recordRollback` receives the failure as an outcome.
      return { status: 'failed', error };
    }
  });
}
