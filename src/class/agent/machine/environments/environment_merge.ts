import { randomUUID } from 'node:crypto';
import { LocalAgentEnvironmentError } from './environment_errors';
import {
  environmentName,
  isDistinct,
  type LocalAgentEnvironmentObservation,
  type LocalAgentEnvironmentRecord,
  MAX_ENVIRONMENTS,
} from './environment_records';

/** A new label alone is the same environment to whoever works in it. */
const CHANGES = ['fingerprint', 'shellFamily', 'distribution', 'executable'] as const;

/** What is remembered, brought up to date with all that was found. `replaced` are identities with another guest. */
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
      // Installed anew under the same name, it takes the place of the old one, but never its ids.
      records.find((record) => !found.includes(record.identity) && hasSameName(record, observation));
    if (known) successors.set(known, renew(known, observation, replaced.includes(observation.identity)));
    else added.push(register(observation));
  }
  const merged = [...records.map((record) => successors.get(record) ?? retire(record)), ...added];
  // One that was renamed may have the name of one that has gone.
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

/** Makes room by what has gone, never by what is there. */
function forgetOldest(records: LocalAgentEnvironmentRecord[]): LocalAgentEnvironmentRecord[] {
  const excess = Math.max(0, records.length - MAX_ENVIRONMENTS);
  const forgotten = records.filter(({ present }) => !present).slice(0, excess);
  if (forgotten.length < excess) throw new LocalAgentEnvironmentError('LOCAL_AGENT_LIMIT_EXCEEDED');
  return records.filter((record) => !forgotten.includes(record));
}
