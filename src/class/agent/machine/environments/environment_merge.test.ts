/*
 * Checks how remembered environments are matched with newly found ones: by identity first, then by
 * name. Each test feeds the result of one merge into the next, as successive looks at the machine
 * would. The ids are random, so they are compared apart from the outline of name, identity,
 * revision and presence.
 */
import { expect, test } from 'vitest';
import { mergeObservations } from './environment_merge';
import type { LocalAgentEnvironmentObservation, LocalAgentEnvironmentRecord } from './environment_records';

/**
 * The fingerprint is the same throughout, so a higher revision must come from another field or
 * from an environment that has gone.
 */
const distribution = (name: string, identity: string): LocalAgentEnvironmentObservation => ({
  environmentKind: 'wsl',
  distribution: name,
  shellFamily: 'sh',
  shellLabel: 'sh (WSL)',
  executable: 'C:\\Windows\\System32\\wsl.exe',
  identity,
  fingerprint: 'same',
});
const shell = (path: string): LocalAgentEnvironmentObservation => ({
  ...distribution('', path),
  environmentKind: 'native',
  distribution: null,
});
const outline = (records: LocalAgentEnvironmentRecord[]) =>
  records.map(({ distribution: name, identity, revision, present }) => [name, identity, revision, present]);

test('a distribution that is installed anew takes the place of the old one, never its ids', () => {
  const first = mergeObservations([], [distribution('Debian', 'a'), distribution('Alpine', 'b')]);
  // The second round begins with Debian already marked as gone. Its successor starts at revision 1
  // either way.
  for (const records of [first, mergeObservations(first, [distribution('Alpine', 'b')])]) {
    const next = mergeObservations(records, [distribution('Alpine', 'b'), distribution('DEBIAN', 'c')]);
    expect(outline(next)).toEqual([
      ['DEBIAN', 'c', 1, true],
      ['Alpine', 'b', 1, true],
    ]);
    const ids = (of = records[0]) => [of?.environmentId, of?.shellId];
    expect(ids(next[0])).not.toEqual(ids());
    expect(next[1]).toEqual(records[1]);
  }
});

test('one that is renamed keeps its ids, also under the name of one that has gone', () => {
  const [gone, stays] = mergeObservations([], [distribution('Debian', 'a'), distribution('Alpine', 'b')]);
  if (!gone || !stays) throw new Error('nothing found');
  // Identity `b` belongs to Alpine, so that record takes the new name, and the vanished Debian
  // record is dropped.
  const next = mergeObservations([gone, stays], [distribution('debian', 'b')]);
  expect(next).toEqual([{ ...stays, distribution: 'debian', revision: 2 }]);
});

test('when there are too many, those that have gone are forgotten, the oldest first', () => {
  const found = Array.from({ length: 512 }, (_, at) => shell(`/${at}`));
  const [, , ...present] = found;
  // Of 512 records, `/0` and `/1` have gone and `/new` is added. That makes 513, one too many, so
  // `/0` is forgotten and `/1` stays.
  const next = mergeObservations(mergeObservations([], found), [...present, shell('/new')]);
  expect(next.length).toBe(512);
  expect(outline(next).slice(0, 2)).toEqual([
    [null, '/1', 2, false],
    [null, '/2', 1, true],
  ]);
  // All 513 are present, so there is nothing that may be forgotten.
  expect(() => mergeObservations([], [...found, shell('/new')])).toThrow('LOCAL_AGENT_LIMIT_EXCEEDED');
  expect(() => mergeObservations([], [shell('/a'), shell('/a')])).toThrow('LOCAL_AGENT_INTERNAL_ERROR');
});
