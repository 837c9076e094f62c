import { randomUUID } from 'node:crypto';
import { LocalAgentEnvironmentError } from './environment_errors';
import {
  environmentName,
  isDistinct,
  type LocalAgentEnvironmentObservation,
  type LocalAgentEnvironmentRecord,
  MAX_ENVIRONMENTS,
} from './environment_records';

/** A change of any of these fields gives the environment a new revision. A new label alone doesn't. */
const CHANGES = ['fingerprint', 'shellFamily', 'distribution', 'executable'] as const;

/**
 * Brings the remembered environments up to date with all that were found. `replaced` are the identities of
 * distributions that have another guest now.
 */
export function mergeObservations(
  records: readonly LocalAgentEnvironmentRecord[],
  observations: readonly LocalAgentEnvironmentObservation[],
  replaced: readonly string[] = [],
): LocalAgentEnvironmentRecord[] {
  const found = observations.map(({ identity }) => identity);
  if (!isDistinct(found)) throw new LocalAgentEnvironmentError('LOCAL_AGENT_INTERNAL_ERROR');
  const successors = new Map<LocalAgentEnvironmentRecord, LocalAgentEnvironmentRecord>();
  const added: LocalAgentEnvironmentRecord[] = [];
  for (const observation of observations) {
    const known =
      records.find(({ identity }) => identity === observation.identity) ??
      // An environment that was installed anew under the same name takes the place of the old one, but never
      // its ids.
      records.find((record) => !found.includes(record.identity) && hasSameName(record, observation));
    if (known) successors.set(known, renew(known, observation, replaced.includes(observation.identity)));
    else added.push(register(observation));
  }
  const merged = [...records.map((record) => successors.get(record) ?? retire(record)), ...added];
  // A renamed environment may have the name of one that has gone. The record of that one is dropped.
  return forgetOldest(
    merged.filter((record) => record.present || !observations.some((one) => hasSameName(record, one))),
  );
}

const hasSameName = (one: LocalAgentEnvironmentObservation, other: LocalAgentEnvironmentObservation) =>
  environmentName(one) === environmentName(other);

const register = (observation: LocalAgentEnvironmentObservation): LocalAgentEnvironmentRecord => ({
  ...observation,
  environmentId: randomUUID(),
  shellId: randomUUID(),
  revision: 1,
  present: true,
});

function renew(
  known: LocalAgentEnvironmentRecord,
  observation: LocalAgentEnvironmentObservation,
  isReplaced: boolean,
): LocalAgentEnvironmentRecord {
  if (!known.present || known.identity !== observation.identity) return register(observation);
  const isChanged = isReplaced || CHANGES.some((field) => known[field] !== observation[field]);
  return { ...known, ...observation, revision: known.revision + (isChanged ? 1 : 0) };
}

const retire = (record: LocalAgentEnvironmentRecord): LocalAgentEnvironmentRecord =>
  record.present ? { ...record, present: false, revision: record.revision + 1 } : record;

/** Makes room by forgetting environments that have gone, never one that is there. */
function forgetOldest(records: LocalAgentEnvironmentRecord[]): LocalAgentEnvironmentRecord[] {
  const excess = Math.max(0, records.length - MAX_ENVIRONMENTS);
  const forgotten = records.filter(({ present }) => !present).slice(0, excess);
  if (forgotten.length < excess) throw new LocalAgentEnvironmentError('LOCAL_AGENT_LIMIT_EXCEEDED');
  return records.filter((record) => !forgotten.includes(record));
}
