/*
 * Changes files in a distribution through the call's worker: creates, writes, trashes and rolls
 * back. Writing and rolling back first inspect the file, then hand `recordChange` or
 * `recordRollback` a callback that does the work, so that the outcome ends up in the change's
 * record. Both callbacks use `carryOut`, which returns failures as a status instead of throwing
 * them. Trashing goes straight to the worker and keeps no record here.
 */
import { randomUUID } from 'node:crypto';
import { isSha256, sha256 } from '../../../../../common/digest';
import type { AgentToolResult } from '../../../../../types/agent_tool_result';
import { encodeAtOnce, parseEncoding } from '../../../../storage/encoded_text';
import { LocalAgentContextError } from '../../../policy/local_errors';
import {
  type AgentFileChangeRow,
  type AgentFileChangeStore,
  assertCanBeTakenBack,
} from '../../../records/file_changes';
import { changeIdOf, findOwnFacts, findRestorable } from '../../files/change_facts';
import { type ChangeEnd, recordChange, recordRollback, replayChange } from '../../files/recorded_change';
import type { GuestFileCall, RestorableChange } from './call';
import { failureStatusOf, malformed, unknownOutcome } from './file_worker';

/** Creates a file, or gives one new content. */
export async function change(
  call: GuestFileCall,
  signal: AbortSignal,
  operation: 'create' | 'write',
): Promise<AgentToolResult> {
  const { context, worker, approved } = call;
  const told = replayChange(call, approved);
  // An answer from the record ends the call before the worker is asked for anything, so a repeated
  // call doesn't write twice.
  if (told) return told;
  // Looked at anew, because the approval may have taken a while.
  const { oldBase64 } = await worker.inspect({ ...approved, givesOld: true }, signal);
  const isNew = operation === 'create';
  const content = encodeAtOnce(String(approved.content ?? ''), parseEncoding(approved.encoding));
  const newDigest = sha256(content);
  // An empty file still gives a `Buffer`, which is truthy, so its digest is checked below. Only a
  // create, with `null`, skips that check.
  const old = isNew ? null : Buffer.from(String(oldBase64), 'base64');
  const oldDigest = isNew ? '' : String(approved.expectedSha256);
  // These bytes are what a rollback would put back, so they must match the approved digest before
  // they are recorded.
  if (old && sha256(old) !== oldDigest) throw malformed();
  const facts = { operation, approved, old, oldDigest, newDigest };
  return recordChange(call, facts, () => {
    const contentBase64 = content.toString('base64');
    const request = { ...approved, contentBase64, nonce: changeIdOf(context) };
    return carryOut(call, request, signal, { status: 'applied', sha256: newDigest });
  });
}

export async function trash(
  { worker, approved }: GuestFileCall,
  signal: AbortSignal,
): Promise<AgentToolResult> {
  // Without a record there is no change id to serve as the nonce, so a random one is used. Errors
  // of the worker reach the caller as they are.
  return { ok: true, data: await worker.change({ ...approved, nonce: randomUUID() }, signal) };
}

/**
 * Finds the change among those of the call's target and builds the request that undoes it. A
 * missing row, missing facts and missing versions all end in the same conflict error.
 */
export function requireRestorable(
  { store, context }: Pick<GuestFileCall, 'store' | 'context'>,
  changeId: unknown,
): RestorableChange {
  const row = store.getNativeChange(String(changeId), context.snapshot.target);
  const facts = row && findOwnFacts(row, context);
  if (facts) assertCanBeTakenBack(row);
  const versions = facts && findRestorable(row, facts);
  if (!versions) throw conflict();
  // The digests swap roles. If a change turned "old" into "new", the file must now have the digest
  // of "new" (`expectedSha256`), and `originalSha256` is the digest of "old", to which it returns.
  const { appliedSha256: expectedSha256, originalSha256 } = row;
  const request = {
    expectedSha256,
    expectedVersion: versions.version,
    originalSha256,
    ...oldTextOf(store, row),
  };
  return { row, backupVersion: versions.backupVersion, request };
}

/**
 * Tells the worker where the old text is: in the record or, for changes by earlier versions of the program,
 * beside the file.
 */
export const oldTextOf = (store: AgentFileChangeStore, row: AgentFileChangeRow): Record<string, string> =>
  row.backupPath
    ? { backupPath: row.backupPath }
    : { oldBase64: store.readOldContent(row).toString('base64') };

export async function rollBack(call: GuestFileCall, signal: AbortSignal): Promise<AgentToolResult> {
  const { row: seen } = call.restorable ?? {};
  const { row, request } = requireRestorable(call, seen?.id);
  // The row was just read again. If its status or metadata differ from those seen when the call
  // was prepared, or the call has no `restorable`, nothing is rolled back.
  if (row.status !== seen?.status || row.localMetadata !== seen.localMetadata) throw conflict();
  const asked = { ...call.approved, ...request };
  // Only a failure matters here, as the result is dropped: a file that isn't as the request says
  // stops the rollback before `recordRollback` is reached.
  await call.worker.inspect(asked, signal);
  return recordRollback(call, row, () =>
    carryOut(call, { ...asked, nonce: row.id }, signal, {
      ...{ status: 'rolled_back', sha256: row.originalSha256 },
    }),
  );
}

/** The change counts as done only when the worker reports exactly what was meant. */
async function carryOut(
  { worker, path }: GuestFileCall,
  /**
   * `nonce` is the id of the change's record. It is part of the temporary file's name, so that one left
   * behind shows which change it belongs to.
   */
  request: { nonce: string },
  signal: AbortSignal,
  meant: { status: string; sha256: string },
): Promise<ChangeEnd> {
  try {
    const told = await worker.change(request, signal);
    const { version } = told;
    const isMeant = told.status === meant.status && told.path === path && told.sha256 === meant.sha256;
    // Thrown inside the `try`, so the `catch` below turns it into the status `unknown`: the worker
    // did answer, but not with what was meant, and the file may have changed.
    if (!isMeant || !isSha256(version)) throw unknownOutcome();
    return { status: 'done', facts: { version }, told };
  } catch (error) {
    return { status: failureStatusOf(error), error };
  }
}

const conflict = () => new LocalAgentContextError('LOCAL_AGENT_REQUEST_CONFLICT');
