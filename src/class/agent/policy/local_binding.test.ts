import { expect, test } from 'vitest';
import {
  createLocalAgentPermissionBinding,
  evaluateLocalAgentPermission,
  hashLocalAgentPermissionBinding,
  type LocalAgentFacts,
  type LocalAgentResolvedCall,
  matchLocalAgentPermissionGrant,
  validateLocalAgentApproval,
} from './local_binding';
import { LocalAgentContextError, LocalAgentPermissionError } from './local_errors';
import { hashLocalAgentPermissionArguments } from './local_hash';
import { allowedLocalAgentGrantScopes, baselineLocalAgentPolicy } from './local_permissions';

const id = (digit: number) => `0000000a-0000-4000-8000-00000000000${digit}`;
const tool = {
  name: 'local_file_write_atomic',
  version: '3.0.0',
  executionClass: 'bounded_mutation',
  approvalScopes: ['once', 'call_signature'],
} as const;
const call: LocalAgentResolvedCall = {
  runId: '1',
  callId: 'call',
  sessionId: id(1),
  target: { kind: 'local', deviceId: id(2), environmentId: id(3) },
  environmentRevision: 2,
  authorizationEpoch: 3,
  permissionMode: 'confirm',
  pathStyle: 'posix',
  tool,
  normalizedArguments: { cwd: '/home/me', path: '/etc/hosts', content: 'a' },
};
const facts = (fields: Partial<LocalAgentFacts> = {}): LocalAgentFacts => ({
  ...call,
  runActive: true,
  sessionReady: true,
  environmentAvailable: true,
  capabilityAvailable: true,
  hardConstraintsValid: true,
  ...fields,
});
const bind = (fields: Partial<LocalAgentResolvedCall> = {}) =>
  createLocalAgentPermissionBinding({ ...call, ...fields }, () => facts(fields));
const digest = (fields: Partial<LocalAgentResolvedCall> = {}) =>
  hashLocalAgentPermissionBinding(bind(fields));

test('the mode and the kind of tool decide', () => {
  const modes = ['read_only', 'confirm', 'auto', 'full_access', 'unknown'];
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

test.each<[string, Partial<LocalAgentFacts>]>([
  ['LOCAL_AGENT_CONTEXT_EXPIRED', { sessionReady: false, sessionId: id(9) }],
  ['LOCAL_AGENT_CONTEXT_MISMATCH', { sessionId: id(9), tool: undefined }],
  ['LOCAL_AGENT_CONTEXT_MISMATCH', { target: { ...call.target, environmentId: id(9) } }],
  ['LOCAL_AGENT_CONTEXT_MISMATCH', { permissionMode: 'auto' }],
  ['LOCAL_AGENT_PERMISSION_DENIED', { tool: undefined, environmentRevision: 9 }],
  ['LOCAL_AGENT_PERMISSION_DENIED', { tool: { ...tool, approvalScopes: undefined } }],
  ['LOCAL_AGENT_ENVIRONMENT_CHANGED', { environmentRevision: 9, authorizationEpoch: 9 }],
  ['LOCAL_AGENT_AUTHORIZATION_REVOKED', { authorizationEpoch: 9, environmentAvailable: false }],
  ['LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE', { environmentAvailable: false, capabilityAvailable: false }],
  ['LOCAL_AGENT_CAPABILITY_UNAVAILABLE', { capabilityAvailable: false, hardConstraintsValid: false }],
  ['LOCAL_AGENT_PERMISSION_DENIED', { hardConstraintsValid: false }],
])('a call is refused with %s when %j', (code, fields) => {
  const bindNow = () => createLocalAgentPermissionBinding(call, () => facts(fields));
  expect(bindNow).toThrow(new LocalAgentPermissionError(code as 'LOCAL_AGENT_PERMISSION_DENIED'));
});

test('only its own refusals are passed on', () => {
  const failing = (error: Error) => () => {
    throw error;
  };
  const evaluate = (authority?: () => LocalAgentFacts) => () => evaluateLocalAgentPermission(call, authority);
  expect(evaluate()).toThrow('LOCAL_AGENT_CALLER_INVALID');
  expect(evaluate(failing(new LocalAgentContextError('LOCAL_AGENT_AUTHORIZATION_REVOKED')))).toThrow(
    'LOCAL_AGENT_CALLER_INVALID',
  );
  expect(evaluate(failing(new LocalAgentPermissionError('LOCAL_AGENT_CONTEXT_MISMATCH')))).toThrow(
    'LOCAL_AGENT_CONTEXT_MISMATCH',
  );
});

test('an approval covers one call, whatever the order of its arguments', () => {
  const { cwd, path, content } = call.normalizedArguments;
  expect(digest({ normalizedArguments: { content, path, cwd } })).toBe(digest());
  expect(digest({ sessionId: id(1).toUpperCase() })).toBe(digest());
  expect(digest({ normalizedArguments: { cwd, path, content: 'b' } })).not.toBe(digest());
  // A member of this name must not get lost on the way.
  const hidden = JSON.parse('{"cwd":"/home/me","path":"/etc/hosts","content":"a","__proto__":{"a":1}}');
  expect(digest({ normalizedArguments: hidden })).not.toBe(digest());
});

const circle: Record<string, unknown> = { cwd: '/' };
circle.self = circle;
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

test('what is malformed is refused before it is compared', () => {
  expect(() => bind({ runId: '' })).toThrow('LOCAL_AGENT_INVALID_INPUT');
  expect(() => bind({ environmentRevision: 0 })).toThrow('LOCAL_AGENT_INVALID_INPUT');
  const broken = { ...bind(), argumentHash: 'A'.repeat(64) };
  expect(() => hashLocalAgentPermissionBinding(broken)).toThrow('LOCAL_AGENT_INVALID_INPUT');
  expect(() => hashLocalAgentPermissionBinding({ ...bind(), more: 1 } as never)).toThrow('INVALID_INPUT');
});

test('a grant covers equal calls until it ends', () => {
  const grant = { status: 'active', scope: 'call_signature', expiresAt: '', argumentHash: digest() };
  const now = Date.parse('2026-01-01T00:00:00.000Z');
  const matches = (fields: Partial<typeof grant>, of: Partial<LocalAgentResolvedCall> = {}) =>
    matchLocalAgentPermissionGrant({ ...grant, ...fields }, { ...call, ...of }, () => facts(of), now);
  expect(matches({})).toBe(true);
  expect(matches({ expiresAt: '2026-01-01T00:00:00.001Z' })).toBe(true);
  expect(matches({ expiresAt: '2026-01-01T00:00:00.000Z' })).toBe(false);
  expect(matches({ expiresAt: 'soon' })).toBe(false);
  expect(matches({ status: 'revoked' })).toBe(false);
  expect(matches({ scope: 'tool_run' })).toBe(false);
  expect(matches({}, { normalizedArguments: { cwd: '/' } })).toBe(false);
  const command = { ...tool, executionClass: 'arbitrary_command' } as const;
  expect(matches({ argumentHash: digest({ tool: command }) }, { tool: command })).toBe(false);
});

test('the person can only approve what was put before them', () => {
  const pending = {
    runId: '1',
    callId: 'call',
    status: 'waiting_approval',
    approval: 'pending',
    previewAvailable: true,
  };
  const approve = (fields: object, of: Partial<LocalAgentResolvedCall> = {}) => {
    const now = { ...call, ...of };
    return () => validateLocalAgentApproval(bind(), now, () => facts(of), { ...pending, ...fields });
  };
  expect(approve({})).not.toThrow();
  expect(approve({ scope: 'call_signature' })).not.toThrow();
  expect(approve({ scope: 'tool_run' })).toThrow('LOCAL_AGENT_PERMISSION_DENIED');
  expect(approve({ callId: 'other' })).toThrow('LOCAL_AGENT_CONTEXT_MISMATCH');
  expect(approve({ approval: 'approved' })).toThrow('LOCAL_AGENT_CONTEXT_MISMATCH');
  expect(approve({ previewAvailable: false })).toThrow('LOCAL_AGENT_CONTEXT_EXPIRED');
  expect(approve({}, { normalizedArguments: { cwd: '/' } })).toThrow('LOCAL_AGENT_CONTEXT_MISMATCH');
});
