/*
 * Checks that stored snapshots and session states are read strictly, and that a failure is told by
 * a known code alone. The helpers snapshot and state each build one valid record, and a test
 * overrides just the fields it is about, so that a refusal can be put down to them. Accepted
 * records come back with their ids in small letters.
 */
import { expect, test } from 'vitest';
import { LocalAgentContextError, localAgentContextErrorCode } from './local_errors';
import { parseLocalExecutionSnapshots, parseLocalSessionStates } from './local_sessions';

/**
 * The capital A is what the parser must turn into a small one. Padding keeps the last group at 12
 * digits for numbers of two digits too, which the list of 17 sessions needs.
 */
const id = (digit: number) => `0000000A-0000-4000-8000-${String(digit).padStart(12, '0')}`;
const target = (environment: number) => ({ kind: 'local', deviceId: id(0), environmentId: id(environment) });

const snapshot = (fields: object = {}) => ({
  schemaVersion: 1,
  sessionId: id(1),
  target: target(1),
  environmentRevision: 1,
  environmentKind: 'native',
  platform: 'linux',
  pathStyle: 'posix',
  distribution: null,
  shellId: id(2),
  shellFamily: 'bash',
  initialCwd: '/home/me',
  cwdSource: 'default',
  permissionMode: 'confirm',
  authorizationEpoch: 1,
  ...fields,
});
const state = (fields: object = {}) => ({
  schemaVersion: 1,
  sessionId: id(1),
  target: target(1),
  state: 'ready',
  outcome: null,
  reasonCode: null,
  ...fields,
});

const wsl = { environmentKind: 'wsl', distribution: 'Ubuntu' };
const windows = { platform: 'windows', pathStyle: 'windows', shellFamily: 'cmd', initialCwd: 'C:\\work' };
/**
 * Both the session and the target differ from those of snapshot(), since a list is refused when
 * either occurs twice.
 */
const second = { sessionId: id(9), target: target(9) };

test('ids are read in the spelling in which they are compared', () => {
  const ids = JSON.stringify([
    snapshot(),
    snapshot({ ...second, ...wsl }),
    snapshot({ ...windows, sessionId: id(3), target: target(3) }),
  ]);
  // In this text a capital A stands before a hyphen only in the ids, so the replacement gives the
  // expected spelling and leaves the rest as it is.
  expect(parseLocalExecutionSnapshots(JSON.parse(ids))).toEqual(JSON.parse(ids.replaceAll('A-', 'a-')));
  const closed = state({
    ...second,
    state: 'closed',
    outcome: 'unknown',
    reasonCode: 'LOCAL_AGENT_RESULT_UNKNOWN',
  });
  const [first] = parseLocalSessionStates([state(), closed]);
  expect(first).toMatchObject({ sessionId: id(1).toLowerCase(), state: 'ready' });
});

// The hole must reach the parser as undefined and not be skipped. In the doubled environment the
// second device id is in small letters, so the targets are equal only once normalized. The 17
// sessions all differ, which leaves the limit of 16 as the reason.
test.each<[string, unknown]>([
  ['no list', snapshot()],
  ['a hole', new Array(1)],
  ['a member too many', [snapshot({ more: 1 })]],
  ['a member too few', [snapshot({ target: { kind: 'local', deviceId: id(0) } })]],
  ['a session twice', [snapshot(), snapshot({ target: target(2) })]],
  [
    'an environment twice',
    [snapshot(), snapshot({ sessionId: id(2), target: { ...target(1), deviceId: id(0).toLowerCase() } })],
  ],
  [
    'too many',
    Array.from({ length: 17 }, (_, index) => snapshot({ sessionId: id(index), target: target(index) })),
  ],
  ['no UUID of the fourth version', [snapshot({ sessionId: id(1).replace('4000', '1000') })]],
  ['a revision that never was', [snapshot({ environmentRevision: 0 })]],
  ['a distribution on no WSL', [snapshot({ distribution: 'Ubuntu' })]],
  ['WSL without one', [snapshot({ ...wsl, distribution: null })]],
  ['a distribution with a line break', [snapshot({ ...wsl, distribution: 'a\nb' })]],
  ['WSL as Windows', [snapshot({ ...wsl, ...windows })]],
  ['the other path style', [snapshot({ pathStyle: 'windows' })]],
  ["the other platform's shell", [snapshot({ shellFamily: 'cmd' })]],
  ['a relative folder', [snapshot({ initialCwd: 'work' })]],
  ['a folder by way of another', [snapshot({ initialCwd: '/home/../etc' })]],
  ['a Windows folder with slashes', [snapshot({ ...windows, initialCwd: 'C:/work' })]],
  ['an unknown mode', [snapshot({ permissionMode: 'all' })]],
])('snapshots are refused with %s', (_, value) => {
  expect(() => parseLocalExecutionSnapshots(value)).toThrow(
    new LocalAgentContextError('LOCAL_AGENT_INVALID_INPUT'),
  );
});

test.each([
  ['an outcome before the end', { outcome: 'completed' }],
  ['an end without an outcome', { state: 'closed' }],
  ['an unknown reason', { reasonCode: 'no space left on /home/me' }],
])('states are refused with %s', (_, fields) => {
  expect(() => parseLocalSessionStates([state(fields)])).toThrow('LOCAL_AGENT_INVALID_INPUT');
});

test('nothing but a known code is told of a failure', () => {
  // The ENOENT error carries a path in its message, and neither that nor its own code may come
  // out. null must be told as an internal error and not break the search for a code.
  const codes = [
    new LocalAgentContextError('LOCAL_AGENT_PERMISSION_DENIED'),
    'LOCAL_AGENT_TIMED_OUT',
    { code: 'LOCAL_CALLER_FORBIDDEN' },
    Object.assign(new Error('/home/me/secret'), { code: 'ENOENT' }),
    null,
  ].map(localAgentContextErrorCode);
  expect(codes).toEqual([
    'LOCAL_AGENT_PERMISSION_DENIED',
    'LOCAL_AGENT_TIMED_OUT',
    'LOCAL_AGENT_CALLER_INVALID',
    'LOCAL_AGENT_INTERNAL_ERROR',
    'LOCAL_AGENT_INTERNAL_ERROR',
  ]);
});
