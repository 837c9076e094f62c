/*
 * Pins down two parts of the policy: the decision by kind of tool and mode, with the scopes that
 * an approval may have, and the digest that ties an approval to a call. The shared session, tool
 * and args form one base call, and the digest test changes one thing in it at a time. The last
 * test feeds in arguments that must be refused instead of hashed.
 */
import { expect, test } from 'vitest';
import { localSnapshot } from '../../../../test/peers/native_call';
import { hashLocalAgentPermissionArguments, hashLocalCall } from './local_hash';
import { allowedLocalAgentGrantScopes, baselineLocalAgentPolicy } from './local_permissions';

const id = (digit: number) => `0000000a-0000-4000-8000-00000000000${digit}`;
const session = localSnapshot({
  sessionId: id(1),
  target: { kind: 'local', deviceId: id(2), environmentId: id(3) },
  environmentRevision: 2,
  authorizationEpoch: 3,
});
const tool = {
  toolName: 'local_file_write_atomic',
  toolVersion: '3.0.0',
  executionClass: 'bounded_mutation',
} as const;
const args = { cwd: '/home/me', path: '/etc/hosts', content: 'a' };

test('the mode and the kind of tool decide', () => {
  const modes = ['read_only', 'confirm', 'auto', 'full_access', 'unknown'];
  // Each row is a kind followed by one decision per mode, in the order of modes: 'bounded_mutation
  // deny ask allow allow deny' means that 'confirm' asks and 'auto' allows. The 'unknown' row and
  // column show that an unlisted value is denied.
  const decisions = [
    'read',
    'bounded_mutation',
    'arbitrary_command',
    'high_impact',
    'forbidden',
    'unknown',
  ].map((kind) => [kind, ...modes.map((mode) => baselineLocalAgentPolicy(kind, mode))].join(' '));
  expect(decisions).toEqual([
    'read allow allow allow allow deny',
    'bounded_mutation deny ask allow allow deny',
    'arbitrary_command deny ask ask allow deny',
    'high_impact deny ask ask allow deny',
    'forbidden deny deny deny deny deny',
    'unknown deny deny deny deny deny',
  ]);
  const all = ['tool_run', 'call_signature', 'once'] as const;
  // Three results for each kind: with all three scopes declared, with no list, and with
  // 'call_signature' alone. The answer follows the order of AGENT_GRANT_SCOPES, not that of the
  // declared list, and leaves out 'tool_run'.
  const scopes = ['read', 'bounded_mutation', 'high_impact'].map((kind) => [
    allowedLocalAgentGrantScopes(kind, all),
    allowedLocalAgentGrantScopes(kind),
    allowedLocalAgentGrantScopes(kind, ['call_signature']),
  ]);
  expect(scopes).toEqual([
    [[], [], []],
    [['once', 'call_signature'], ['once'], ['call_signature']],
    [['once'], ['once'], []],
  ]);
});

test('an approval covers one call, whatever the order of its arguments', () => {
  const digest = (changed: object = {}, changes: Partial<typeof session> = {}) =>
    hashLocalCall('1', { ...session, ...changes }, tool, { ...args, ...changed });
  // The digest that stands in the records of earlier versions.
  const stored = '9fdd501a858d0ff65f71b744a9a7e1a19d39d1db57597fef2f6922e8b08a301c';
  expect(digest()).toBe(stored);
  const { cwd, path, content } = args;
  expect(hashLocalCall('1', session, tool, { content, path, cwd })).toBe(stored);
  // A member of this name must not get lost on the way.
  const hidden = JSON.parse('{"__proto__":{"a":1}}');
  const others = [
    digest({ content: 'b' }),
    digest({}, { sessionId: id(9) }),
    digest({}, { authorizationEpoch: 4 }),
    digest({}, { permissionMode: 'auto' }),
    hashLocalCall('1', session, tool, { ...args, ...hidden }),
  ];
  expect(new Set([stored, ...others]).size).toBe(6);
});

/**
 * The circle is met at depth 1, its self at depth 2 and so on, until depth 33 passes MAX_DEPTH and
 * is refused.
 */
const circle: Record<string, unknown> = { cwd: '/' };
circle.self = circle;
// After the first two rows cwd is valid, so the named fault is what refuses the row. The text
// limit counts bytes: 350,000 characters of 3 bytes are 1,050,000, above 1,048,576.
test.each<[string, Record<string, unknown>]>([
  ['no folder', {}],
  ['a relative folder', { cwd: 'work' }],
  ['a path by way of another folder', { cwd: '/', path: '/home/../etc' }],
  ['a Windows path', { cwd: '/', path: '/C:\\x' }],
  ['a circle', circle],
  ['a getter', Object.defineProperty({ cwd: '/' }, 'a', { get: () => 1, enumerable: true })],
  ['a hidden member', Object.defineProperty({ cwd: '/' }, 'a', { value: 1 })],
  ['a symbol', { cwd: '/', [Symbol('a')]: 1 }],
  ['a date', { cwd: '/', a: new Date(0) }],
  ['nothing as a value', { cwd: '/', a: undefined }],
  ['minus zero', { cwd: '/', a: -0 }],
  ['no number', { cwd: '/', a: Number.NaN }],
  ['a hole', { cwd: '/', a: new Array(1) }],
  ['a list with a member', { cwd: '/', a: Object.assign([1], { b: 2 }) }],
  ['too much text', { cwd: '/', a: '字'.repeat(350_000) }],
  ['too many values', { cwd: '/', a: new Array(16_384).fill(1) }],
])('arguments are refused with %s', (_, value) => {
  expect(() => hashLocalAgentPermissionArguments(value, 'posix')).toThrow('LOCAL_AGENT_INVALID_INPUT');
});
