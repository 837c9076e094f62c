/** What a change of a file is known by later, when somebody wants to take it back. */

import { isSha256, sha256 } from '../../../../common/digest';
import { hasExactKeys, isPlainRecord } from '../../../../rules/records';
import { parseJson } from '../../../parse_json';
import { asLocalTarget } from '../../policy/local_target';
import type { AgentFileChangeRow } from '../../records/file_changes';
import type { LocalNativeCallContext } from '../calls/call_context';

export interface ChangeFacts {
  schemaVersion: 2;
  /** Of a distribution, or of the machine itself. */
  kind: 'wsl-file' | 'native-file';
  /** These three are of the session that made it. */
  target: string;
  authorizationEpoch: number;
  environmentRevision: number;
  /** Of the arguments that were approved. */
  intent: string;
  operation: 'write' | 'create';
  /** Of the file once it was changed. */
  version?: string;
  /** Of the copy beside the file, in records of earlier versions. */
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

/** No other call has it. */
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

/** Undefined for changes of other machines, and for what isn't wholly right. */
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

/** Undefined where it wasn't made, and once the person has taken the permission away. */
export function findOwnFacts(
  change: AgentFileChangeRow,
  context: Pick<CallIdentity, 'snapshot'>,
): ChangeFacts | undefined {
  const facts = readFacts(change);
  const own = factsOf(context, 'write', {});
  return facts && SESSION_FIELDS.every((field) => facts[field] === own[field]) ? facts : undefined;
}

/**
 * What a distribution compares with. Undefined for new files, for which there is no old text, and for changes that nobody
 * knows the end of.
 */
export function findRestorable(
  { status, backupPath }: AgentFileChangeRow,
  { operation, version, backupVersion }: ChangeFacts,
) {
  const isWritten = (status === 'applied' || status === 'rollback_failed') && operation === 'write';
  const isKept = backupVersion !== undefined || !backupPath;
  return isWritten && version && isKept ? { version, backupVersion } : undefined;
}
