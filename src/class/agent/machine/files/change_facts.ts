/** What is stored with each change of a file, so that the change can be taken back later. */

import { isSha256, sha256 } from '../../../../common/digest';
import { hasExactKeys, isPlainRecord } from '../../../../rules/records';
import { parseJson } from '../../../parse_json';
import { asLocalTarget } from '../../policy/local_target';
import type { AgentFileChangeRow } from '../../records/file_changes';
import type { LocalNativeCallContext } from '../calls/call_context';

export interface ChangeFacts {
  schemaVersion: 2;
  /** Whether the file is in a WSL distribution or on this machine itself. */
  kind: 'wsl-file' | 'native-file';
  /** This and the next two fields describe the session that made the change. */
  target: string;
  authorizationEpoch: number;
  environmentRevision: number;
  /** Digest of the arguments that were approved. */
  intent: string;
  operation: 'write' | 'create';
  /** Version of the file after the change. */
  version?: string;
  /** Version of the copy of the old text that earlier versions of the program left beside the file. */
  backupVersion?: string;
}

const SESSION_FIELDS = [
  'schemaVersion',
  'kind',
  'target',
  'authorizationEpoch',
  'environmentRevision',
] as const;
const OPTIONAL_FIELDS = ['version', 'backupVersion'];

type CallIdentity = Pick<LocalNativeCallContext, 'runId' | 'operationId' | 'snapshot'>;

/** An id that no other call has, and that stays the same when the call is repeated. */
export function changeIdOf({ runId, operationId, snapshot }: CallIdentity): string {
  return sha256(JSON.stringify([asLocalTarget(snapshot.target), runId, operationId])).slice(0, 48);
}

export const intentOf = (approved: Readonly<Record<string, unknown>>) => sha256(JSON.stringify(approved));

export function factsOf(
  { snapshot }: Pick<CallIdentity, 'snapshot'>,
  operation: ChangeFacts['operation'],
  approved: Readonly<Record<string, unknown>>,
): ChangeFacts {
  const { target, environmentKind, authorizationEpoch, environmentRevision } = snapshot;
  return {
    schemaVersion: 2,
    kind: environmentKind === 'wsl' ? 'wsl-file' : 'native-file',
    target: sha256(JSON.stringify(asLocalTarget(target))),
    authorizationEpoch,
    environmentRevision,
    intent: intentOf(approved),
    operation,
  };
}

/** Undefined for a change that wasn't made on this machine, and for a record that isn't valid. */
export function readFacts({
  localMetadata,
}: Pick<AgentFileChangeRow, 'localMetadata'>): ChangeFacts | undefined {
  const facts = parseJson(localMetadata);
  if (!isPlainRecord(facts)) return undefined;
  const known = OPTIONAL_FIELDS.filter((field) => field in facts);
  const isRight =
    hasExactKeys(facts, [...SESSION_FIELDS, 'intent', 'operation', ...known]) &&
    facts.schemaVersion === 2 &&
    (facts.kind === 'native-file' || facts.kind === 'wsl-file') &&
    (facts.operation === 'write' || facts.operation === 'create') &&
    ['target', 'intent', ...known].every((field) => isSha256(facts[field]));
  return isRight ? (facts as unknown as ChangeFacts) : undefined;
}

/**
 * Undefined when the change was made in another environment, and once the person has taken the permission
 * away.
 */
export function findOwnFacts(
  change: AgentFileChangeRow,
  context: Pick<CallIdentity, 'snapshot'>,
): ChangeFacts | undefined {
  const facts = readFacts(change);
  const own = factsOf(context, 'write', {});
  return facts && SESSION_FIELDS.every((field) => facts[field] === own[field]) ? facts : undefined;
}

/**
 * The versions that the worker in a distribution compares with before it restores a file. Undefined for new
 * files, which have no old text, and for changes whose end nobody knows.
 */
export function findRestorable(
  { status, backupPath }: AgentFileChangeRow,
  { operation, version, backupVersion }: ChangeFacts,
) {
  const isWritten = (status === 'applied' || status === 'rollback_failed') && operation === 'write';
  const isKept = backupVersion !== undefined || !backupPath;
  return isWritten && version && isKept ? { version, backupVersion } : undefined;
}
