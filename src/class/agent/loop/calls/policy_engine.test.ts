/*
 * Checks the decisions of the policy engine on calls described by hand, against what the store has
 * on record. A test first notes calls there, as approved, refused or carried out, and then asks
 * the engine about a further call, so the order of these steps is part of what is tested. Store,
 * file changes and engine are made once, while the handles and the run are new for each test.
 * Unless a test changes it, a call is in mode "confirm" and acts on the terminal "web".
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../../test/peers/handles';
import type { AgentGrantScope, AgentToolRisk } from '../../../../rules/agent_permissions';
import { AGENT_PERMISSION_MODES } from '../../../../rules/permission_modes';
import type { AgentResourceRef } from '../../../../types/agent_resource';
import { addHost, updateHost } from '../../../hosts/hosts';
import { LocalAgentContextError } from '../../policy/local_errors';
import { hashAgentPermissionArguments } from '../../policy/tool_permissions';
import { agentDatabase } from '../../records/database';
import { AgentEventStore } from '../../records/event_store';
import { AgentFileChangeStore } from '../../records/file_changes';
import type { NewAgentToolCall } from '../../records/tool_call_store';
import { type AgentPolicy, baselineAgentPolicy, DatabaseAgentPolicyEngine, markOn } from './policy_engine';

/**
 * Taken from the signature of evaluate, as the engine's module keeps its own type of this name to
 * itself.
 */
type DecidedCall = Parameters<AgentPolicy['evaluate']>[0];
type PolicyTool = DecidedCall['tool'];

let handles: Handles;
let runId: string;
const store = new AgentEventStore();
const fileChanges = new AgentFileChangeStore();
const engine = new DatabaseAgentPolicyEngine();
beforeEach(() => {
  handles = openHandles();
  runId = store.createRun({ conversationId: 'talk', task: '', terminalId: 'web' }).id;
});
afterEach(() => handles.close());

const tool = (name: string, risk: AgentToolRisk, fields: Partial<PolicyTool> = {}): PolicyTool => ({
  definition: { name, description: '', parameters: {} },
  paths: {},
  version: '1.0.0',
  risk,
  ...fields,
});
/**
 * Takes a single digit, so that the id keeps the length of a UUID.
 */
const id = (digit: number) => `0000000a-0000-4000-8000-00000000000${digit}`;
const HERE = { kind: 'local', deviceId: id(1), environmentId: id(2) } as const;
const terminal = (connectionId: string): AgentResourceRef => ({ kind: 'terminal', connectionId });
/**
 * The changes are spread last, so a test can replace any part, the digest included. The default
 * digest is made from the same name and arguments as in approve, so an equal call matches its
 * grant.
 */
const evaluate = (asked: PolicyTool, args: object, changes: Partial<DecidedCall> = {}) =>
  engine.evaluate({
    ...{ runId, tool: asked, permissionMode: 'confirm', targetRef: terminal('web'), arguments: { ...args } },
    digest: () => hashAgentPermissionArguments(asked.definition.name, args),
    ...changes,
  });

/**
 * Is not set back between tests, so no two calls noted by the helpers share an id.
 */
let calls = 0;
function approve(
  { definition, version: toolVersion, risk }: PolicyTool,
  args: object,
  scope: AgentGrantScope,
  fields: Partial<NewAgentToolCall> = {},
) {
  // Only a pending call can stand for a question to the person, so the call is noted as such first
  // and decided on afterwards.
  const { callId } = store.createToolCall({
    runId,
    callId: `call ${++calls}`,
    toolName: definition.name,
    toolVersion,
    risk,
    arguments: { ...args },
    approval: 'pending',
    targetRef: terminal('web'),
    ...fields,
  });
  // A call noted with a hash of its own is approved under that hash, as the test for this machine
  // needs. Any other gets the hash that evaluate computes by default.
  const digest = () => fields.argumentHash ?? hashAgentPermissionArguments(definition.name, args);
  store.decideToolCall(runId, callId, { approved: true, scope, call: { digest } });
}

test('the mode and what a tool can do at worst decide first', () => {
  // The last two differ only in their scopes: an empty list means that nobody could approve the
  // call, so a question would be pointless and the answer is "deny".
  const kinds: PolicyTool[] = [
    ...(['read', 'controlled', 'write', 'destructive'] as const).map((risk) => tool(risk, risk)),
    tool('approvable', 'destructive', { approvalScopes: ['once'] }),
    tool('local', 'write', { localExecutionClass: 'high_impact' }),
    tool('local, never approved', 'write', { localExecutionClass: 'high_impact', approvalScopes: [] }),
  ];
  const decisions = kinds.map((kind) =>
    [kind.definition.name, ...AGENT_PERMISSION_MODES.map((mode) => baselineAgentPolicy(kind, mode))].join(
      ' ',
    ),
  );
  // The columns are read-only, confirm, auto and full access. A destructive tool without the scope
  // "once" is denied in the first three, but full access is looked at before the risk and allows
  // it.
  expect(decisions).toEqual([
    'read allow allow allow allow',
    'controlled deny ask allow allow',
    'write deny ask allow allow',
    'destructive deny deny deny allow',
    'approvable deny ask ask allow',
    'local deny ask ask allow',
    'local, never approved deny deny deny allow',
  ]);
});

test('what was approved for the run covers its equal calls, and no others', () => {
  const restart = tool('service_restart', 'controlled');
  expect(evaluate(restart, {})).toBe('ask');
  approve(restart, { name: 'nginx' }, 'tool_run');
  // The grant was given for "nginx" and yet covers "ssh": with the scope "tool_run" the arguments
  // don't count for this tool.
  expect(evaluate(restart, { name: 'ssh' })).toBe('allow');
  expect(evaluate(restart, {}, { targetRef: terminal('database') })).toBe('ask');
  // A grant that names a target never covers a call without one.
  expect(evaluate(restart, {}, { targetRef: undefined })).toBe('ask');
  expect(evaluate(restart, {}, { runId: 'other' })).toBe('ask');
  // The baseline denies before any grant is looked at, so an earlier yes can't lift the mode.
  expect(evaluate(restart, {}, { permissionMode: 'read_only' })).toBe('deny');
  // Version and risk are compared with those of the grant, so a tool that has changed in either
  // has to be approved anew.
  expect(evaluate({ ...restart, version: '1.1.0' }, {})).toBe('ask');
  expect(evaluate({ ...restart, risk: 'write' }, {})).toBe('ask');

  const write = tool('file_mkdir', 'write');
  // With this scope the hash of the arguments has to be equal, so the yes to "/a" says nothing
  // about "/b".
  approve(write, { path: '/a' }, 'call_signature');
  expect(evaluate(write, { path: '/a' })).toBe('allow');
  expect(evaluate(write, { path: '/b' })).toBe('ask');

  // A web search has no target, though the run has one.
  const search = tool('web_search', 'controlled');
  approve(search, { query: 'a' }, 'call_signature', { targetRef: undefined });
  expect(evaluate(search, { query: 'a' }, { targetRef: undefined })).toBe('allow');
});

test('a file that may be read may be read on, by each tool that reads files', () => {
  const [read, search] = [tool('file_read', 'controlled'), tool('file_search', 'controlled')];
  // This grant is compared by hash, too. So the hash must come out the same for one path whatever
  // the offset or query, and whichever of the two tools asks.
  approve(read, { path: '/var/log/app.log', offset: 0 }, 'call_signature');
  expect(evaluate(read, { path: '/var/log/app.log', offset: 9000 })).toBe('allow');
  expect(evaluate(search, { path: '/var/log/app.log', query: 'error' })).toBe('allow');
  expect(evaluate(search, { path: '/var/log/other.log' })).toBe('ask');
});

test('whatever puts a file in the place of another one is asked about each time, also in "auto"', () => {
  const upload = tool('file_upload_artifact', 'write', { paths: { path: 'replace' } });
  const place = { path: '/srv/shop.db', overwrite: true };
  // The grant fits these very arguments. In "confirm" it would turn the answer into "allow" if
  // evaluate got as far as isGranted, so the "ask" below has to come from an earlier step.
  approve(upload, place, 'call_signature');
  const decisions = AGENT_PERMISSION_MODES.map((permissionMode) =>
    evaluate(upload, place, { permissionMode }),
  );
  expect(decisions).toEqual(['deny', 'ask', 'ask', 'allow']);
  expect(evaluate(upload, { path: '/tmp/new' }, { permissionMode: 'auto' })).toBe('allow');
});

/** Notes a call that was carried out while nobody was asked. */
function carryOut(toolName: string, args: object, fields: Partial<NewAgentToolCall> = {}, data?: object) {
  const row = store.createToolCall({
    ...{ runId, callId: `call ${++calls}`, toolName, toolVersion: '1', targetRef: terminal('web') },
    ...{ arguments: { ...args }, risk: 'write', approval: 'not_required' },
    ...fields,
  });
  // The output is noted as well, since its data can tell which folder the call has newly made.
  store.updateToolCall(row.id, { status: 'completed', output: { ok: true, data } });
}

const changing = { paths: { path: 'write' } } as const;
const write = tool('file_write_atomic', 'write', changing);
const inAuto = (path: string, changes: Partial<DecidedCall> = {}) =>
  evaluate(write, { path, expectedSha256: '0' }, { permissionMode: 'auto', ...changes });

/** Allows all changes in an area, as the card of the first one does. */
function open(area: string, fields: Partial<NewAgentToolCall> = {}) {
  // The fields come last, so a test can open an area on another target or give the call a hash of
  // its own.
  const row = store.createToolCall({
    ...{ runId, callId: `call ${++calls}`, toolName: 'file_write_atomic', toolVersion: '1', risk: 'write' },
    ...{ arguments: {}, approval: 'pending', targetRef: terminal('web'), ...fields },
  });
  // The mark is what isOpen later compares with the hash of a grant. It is made for the same
  // target as the call, as the mark of a saved host depends on the machine behind it.
  const areas = [markOn(fields.targetRef ?? terminal('web'), area)];
  const call = { digest: () => row.argumentHash };
  store.decideToolCall(row.runId, row.callId, { approved: true, scope: 'tool_run', areas, call });
}

test('in "auto", a yes to an area is to all changes there, in this conversation and on this server', () => {
  expect(inAuto('/srv/shop/a')).toBe('ask');
  open('/srv/shop');
  const patch = tool('file_patch_atomic', 'write', changing);
  // Another tool than the one approved: for an area only the mark and the target count.
  expect(evaluate(patch, { path: '/srv/shop/b' }, { permissionMode: 'auto' })).toBe('allow');
  // An area is a folder and not the beginning of a text, so "/srv/shop2" is outside, and so is a
  // path that leaves the folder by "..".
  expect(['/srv/shop/a', '/srv/shop2/a', '/srv/shop/../a/b'].map((path) => inAuto(path))).toEqual([
    'allow',
    'ask',
    'ask',
  ]);
  // Hidden files ask each time.
  expect(inAuto('/srv/shop/.env')).toBe('ask');
  // Areas count only in "auto". In "confirm" the baseline asks, and a grant for an area doesn't
  // pass as one for the call.
  expect(inAuto('/srv/shop/a', { permissionMode: 'confirm' })).toBe('ask');
  expect(inAuto('/srv/shop/a', { targetRef: terminal('other') })).toBe('ask');
  const next = store.createRun({ conversationId: 'talk', task: '' }).id;
  const other = store.createRun({ conversationId: 'other talk', task: '' }).id;
  // Grants for areas are looked up by conversation, so the next run in "talk" has them and a run
  // of another conversation doesn't.
  expect([next, other].map((id) => inAuto('/srv/shop/a', { runId: id }))).toEqual(['allow', 'ask']);
  agentDatabase().$client.exec("UPDATE agent_permission_grants SET expires_at = '2020-01-01T00:00:00.000Z'");
  expect(inAuto('/srv/shop/a')).toBe('ask');
});

test('a yes to an area stays with the machine when its host leads to another one', () => {
  const fields = { name: 'Shop', host: 'old.example', port: 22, osType: 0, user: 'me' };
  addHost(fields, 'web', true);
  open('/srv/shop');
  expect(inAuto('/srv/shop/a')).toBe('allow');
  // The connection is still "web", so the target alone would still match. But the mark is computed
  // anew for each decision, and now from another machine.
  updateHost('web', { ...fields, host: 'new.example' }, true);
  expect(inAuto('/srv/shop/a')).toBe('ask');
});

test('a yes to an area of this machine goes with the permission for the machine', () => {
  const targetRef = HERE;
  const here = { ...write, localExecutionClass: 'bounded_mutation' } as const;
  const decide = () => evaluate(here, { path: '/srv/shop/a' }, { permissionMode: 'auto', targetRef });
  // Two grants for the same path, one here and one on the server: revoking must end the first and
  // leave the second.
  open('/srv/shop', { targetRef, argumentHash: 'a'.repeat(64) });
  open('/srv/shop');
  expect(decide()).toBe('allow');
  store.revokeGrantsHere();
  expect([decide(), inAuto('/srv/shop/a')]).toEqual(['ask', 'allow']);
});

test('a move to another area needs a yes to both', () => {
  const move = tool('file_rename', 'write', { paths: { oldPath: 'move', newPath: 'replace' } });
  const args = { oldPath: '/srv/shop/a', newPath: '/opt/jobs/a' };
  const decide = () => evaluate(move, args, { permissionMode: 'auto' });
  open('/srv/shop');
  // One of the two areas is still closed, and a single closed one is enough to ask.
  expect(decide()).toBe('ask');
  open('/opt/jobs');
  expect(decide()).toBe('allow');
});

test('after a no, a yes to an area counts only if it came later', () => {
  open('/srv/shop');
  const { callId } = store.createToolCall({
    ...{ runId, callId: 'refused', toolName: 'terminal_exec', toolVersion: '1', risk: 'destructive' },
    ...{ arguments: {}, approval: 'pending' },
  });
  store.decideToolCall(runId, callId, { approved: false });
  // The refusal has to end the earlier yes itself: if the area still counted as open, the call
  // would be agreed to and isDoubted would never be asked.
  expect(inAuto('/srv/shop/a')).toBe('ask');
  open('/srv/shop');
  expect(['/srv/shop/a', '/srv/blog/a'].map((path) => inAuto(path))).toEqual(['allow', 'ask']);
});

test('in "auto", only what the conversation has changed itself is taken back unasked', async () => {
  const change = { path: '/srv/a', backupPath: '', expectedSha256: '', appliedSha256: '' };
  const madeIn = async (conversationId: string) => {
    const maker = store.createRun({ conversationId, task: '', terminalId: 'web' }).id;
    return fileChanges.create(
      { runId: maker, terminalId: 'web' },
      { ...change, id: conversationId, validator: 'none' },
    );
  };
  // Both changes come from other runs than the one that asks, so the first is its own only through
  // the conversation.
  const [own, others] = [await madeIn('talk'), await madeIn('other talk')];
  const takeBack = ({ id: changeId }: { id: string }) =>
    evaluate(tool('file_rollback', 'write'), { changeId }, { permissionMode: 'auto' });
  expect([own, others].map(takeBack)).toEqual(['allow', 'ask']);
});

test('in "auto", what the run has made itself is written on unasked, until something may have started it', () => {
  // The call names "/srv/new/src" but has made "/srv/new" too, so everything below the upper
  // folder counts as new. The next call reports nothing as made, so its folder may have been there
  // before.
  carryOut('file_mkdir', { path: '/srv/new/src' }, {}, { made: '/srv/new' });
  carryOut('file_mkdir', { path: '/srv/old/hooks' });
  const looked = ['/var/www/new', '/home/me/public_html', '/etc/new'];
  for (const path of looked) carryOut('file_mkdir', { path }, {}, { made: path });
  carryOut('file_write_atomic', { path: '/tmp/a.py' });
  // Reading the file starts nothing, so it stays a draft of the run.
  carryOut('file_read', { path: '/tmp/a.py' }, { risk: 'controlled' });
  const paths = ['/srv/new/makefile', '/tmp/a.py', '/srv/old/hooks/post-receive'];
  expect(paths.map((path) => inAuto(path))).toEqual(['allow', 'allow', 'ask']);
  // A visitor or a program may have waited for these.
  expect(looked.map((folder) => inAuto(`${folder}/a.php`))).toEqual(['ask', 'ask', 'ask']);
  expect(inAuto('/srv/new/a', { targetRef: terminal('database') })).toBe('ask');
  // The restart is on another server, and still ends the drafts on this one.
  carryOut('ssh_service_action', { service: 'shop', action: 'restart' }, { targetRef: terminal('other') });
  expect(inAuto('/srv/new/a')).toBe('ask');
});

test('an approval ends in time, and is noted as ended', () => {
  const restart = tool('service_restart', 'controlled');
  approve(restart, {}, 'tool_run');
  agentDatabase().$client.exec("UPDATE agent_permission_grants SET expires_at = '2020-01-01T00:00:00.000Z'");
  // The decision also writes: holds finds the date in the past and notes the grant as expired,
  // which the list then shows.
  expect(evaluate(restart, {})).toBe('ask');
  expect(store.listPermissionGrants(runId)).toMatchObject([{ status: 'expired' }]);
});

test('on this machine a yes covers the very same call, as long as all holds under which it was given', () => {
  const write = tool('local_file_write_atomic', 'write', {
    localExecutionClass: 'bounded_mutation',
    approvalScopes: ['once', 'call_signature'],
  });
  const targetRef = HERE;
  const args = { cwd: '/home/me', path: '/home/me/a', content: 'a' };
  const argumentHash = 'a'.repeat(64);
  const decide = (digest: () => string) => evaluate(write, args, { targetRef, digest });
  expect(decide(() => argumentHash)).toBe('ask');
  approve(write, args, 'call_signature', { targetRef, argumentHash });
  expect(decide(() => argumentHash)).toBe('allow');
  expect(decide(() => 'b'.repeat(64))).toBe('ask');
  const revoked = new LocalAgentContextError('LOCAL_AGENT_AUTHORIZATION_REVOKED');
  // The digest is computed only once risk, tool and target fit the grant. If it fails, the error
  // has to reach the caller instead of becoming an "ask".
  const decideLater = () =>
    decide(() => {
      throw revoked;
    });
  expect(decideLater).toThrow(revoked);
});
