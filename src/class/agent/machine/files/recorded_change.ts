/**
 * Writes down each change before it begins. Afterwards the record says how it has ended, or that nobody
 * knows.
 */
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { LocalAgentContextError } from '../../policy/local_errors';
import type {
  AgentFileChangeRow,
  AgentFileChangeStore,
  NativeFileChangeCall,
} from '../../records/file_changes';
import type { LocalNativeCallContext } from '../calls/call_context';
import { UnfinishedNativeRun } from '../commands/native_run';
import { type ChangeFacts, changeIdOf, factsOf, intentOf, readFacts } from './change_facts';
import { nativeFileErrorCode } from './error_codes';
import { type FailureStatus, failure } from './file_work';

/** What is known of a change that a run or the person makes. */
export interface RecordedCall {
  context: NativeFileChangeCall;
  /** Where changes are written down. */
  store: AgentFileChangeStore;
  path: string;
}

interface ChangingCall extends RecordedCall {
  context: Pick<LocalNativeCallContext, 'runId' | 'operationId' | 'snapshot' | 'assertCurrent'>;
}

interface NewChange {
  operation: ChangeFacts['operation'];
  /** The arguments, as they were approved. */
  approved: Readonly<Record<string, unknown>>;
  /** The old content; null for a new file. */
  old: Buffer | null;
  oldDigest: string;
  newDigest: string;
}

/** What is known of the file afterwards. */
type NewFacts = Pick<ChangeFacts, 'version' | 'backupVersion'>;

export interface DoneChange {
  status: 'done';
  facts: NewFacts;
  /** What else the result tells. */
  told: Record<string, unknown>;
}
export interface FailedChange {
  /** After any status but `unknown`, the file is as it was. */
  status: FailureStatus;
  error: unknown;
  facts?: NewFacts;
}
export type ChangeEnd = DoneChange | FailedChange;

/** The result of a call that was carried out before, which isn't repeated. Undefined for a new call. */
export function replayChange(
  { context, store, path }: ChangingCall,
  approved: NewChange['approved'],
): AgentToolResult | undefined {
  const changeId = changeIdOf(context);
  const row = store.getNativeChange(changeId, context.snapshot.target);
  if (!row) return undefined;
  if (readFacts(row)?.intent !== intentOf(approved))
    throw new LocalAgentContextError('LOCAL_AGENT_REQUEST_CONFLICT');
  const told = { path, changeId, fileChangeId: changeId };
  if (row.status === 'applied') return { ok: true, data: { status: 'applied', ...told } };
  return failure('unknown', 'LOCAL_AGENT_RESULT_UNKNOWN', told);
}

export async function recordChange(
  { context, store, path }: ChangingCall,
  { operation, approved, old, oldDigest, newDigest }: NewChange,
  carryOut: () => Promise<ChangeEnd>,
): Promise<AgentToolResult> {
  const id = changeIdOf(context);
  const facts = factsOf(context, operation, approved);
  const digests = { expectedSha256: oldDigest, appliedSha256: newDigest };
  const change = { id, path, ...digests, localMetadata: JSON.stringify(facts) };
  const row = await store.createNative(context, old, change);
  const end = await carryOut();
  const localMetadata = JSON.stringify({ ...facts, ...end.facts });
  return settle(end, { path, changeId: id, fileChangeId: id }, (status, code) => {
    const changed = { ...row, localMetadata };
    if (status !== 'done') store.markWriteOutcome(changed, status, code);
    else store.markApplied(changed, oldDigest);
    return { status: 'applied', sha256: newDigest };
  });
}

/** Takes a change back, and writes down how that ended. */
export async function recordRollback(
  { context, store, path }: RecordedCall,
  row: AgentFileChangeRow,
  carryOut: () => Promise<ChangeEnd>,
): Promise<AgentToolResult> {
  // Written first: if the program ends during the change, nobody knows its outcome.
  store.markNativeRollbackOutcome(row, context, 'rollback_unknown');
  const end = await carryOut();
  return settle(end, { path, changeId: row.id, fileChangeId: row.id }, (status, code) => {
    const outcome = status === 'done' ? 'rolled_back' : (`rollback_${status}` as const);
    store.markNativeRollbackOutcome(row, context, outcome, code);
    return { status: outcome };
  });
}

/** A change that was made but couldn't be recorded is reported as unknown. */
function settle(
  end: ChangeEnd,
  told: Record<string, unknown>,
  mark: (status: 'done' | 'failed' | 'unknown', code?: string) => Record<string, unknown>,
): AgentToolResult {
  const done = end.status === 'done' && unlessLost(() => mark('done'));
  if (done) return { ok: true, data: { ...done, ...told, ...end.told } };
  const { status, error } = end.status === 'done' ? UNRECORDED : end;
  const code = nativeFileErrorCode(error);
  const isMarked = unlessLost(() => mark(status === 'unknown' ? status : 'failed', code));
  // This error tells `FilePlaces` when the last process of the call has ended, which frees its place.
  if (error instanceof UnfinishedNativeRun) throw error;
  return isMarked ? failure(status, code, told) : failure('unknown', 'LOCAL_AGENT_RESULT_UNKNOWN', told);
}

const UNRECORDED = { status: 'unknown', error: 'LOCAL_AGENT_RESULT_UNKNOWN' } as const;

/** Undefined when saving fails. */
export function unlessLost<T>(save: () => T): T | undefined {
  try {
    return save();
  } catch (error) {
    console.error('agent file change:', error);
    return undefined;
  }
}
