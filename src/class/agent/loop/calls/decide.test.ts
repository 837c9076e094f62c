/*
 * Tests how the agent loop decides about a tool call: refuse it and tell the model why, ask the
 * person, or carry it out. Each test offers fake tools, puts the model's answers into
 * `agent.script`, starts a run and launches it. A launch that stops at `waiting_approval` is
 * answered in the store, and the same run is launched again to go on. What the tools really did is
 * read from `done`, and what the model was told from `agent.questions`, so a test can compare the
 * two.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  type AgentRuns,
  MAIL,
  openAgentRuns,
  snapshotOf,
  tool,
  WEB,
} from '../../../../../test/peers/agent_runs';
import { requireHandle } from '../../../../common/common';
import { Refusal } from '../../../../common/errors';
import type { AgentGrantScope } from '../../../../rules/agent_permissions';
import type { AgentResourceRef } from '../../../../types/agent_resource';
import { markOfArea } from '../../policy/changed_areas';
import { NoRoot } from '../../resources/no_root';
import { schemaOf } from '../../tools/schema';
import { SUDO_REFUSES } from '../../tools/server/server_facts';
import type { AgentTool } from '../../tools/tool';

let agent: AgentRuns;
/** The arguments of all calls that were carried out. */
let done: unknown[];
// Both are made anew for each test, since many tests count the entries of `done` or use its length
// as an index.
beforeEach(async () => {
  agent = await openAgentRuns();
  done = [];
});
afterEach(() => agent.close());

/**
 * Registers a tool that notes its arguments in `done` and succeeds. A test that needs another
 * behaviour passes its own `execute` in the fields and counts on it replacing this one; such a
 * tool leaves `done` alone.
 */
function offer(name: string, fields: Partial<AgentTool> = {}): void {
  const execute: AgentTool['execute'] = async (_context, args) => {
    // These are the arguments after the loop has prepared them, not as the model wrote them. A
    // call with `{}` to a tool for hosts arrives as `{ targetRef: WEB }` when that is the one
    // bound target.
    done.push(args);
    return { ok: true, data: 'done' };
  };
  agent.tools.register(tool(name, execute, fields));
}

/**
 * Its kind is that of a host, so the kind alone doesn't rule it out. The table below expects a
 * `LOCAL_` code for it all the same.
 */
const RETIRED: AgentResourceRef = { kind: 'terminal', connectionId: 'local:1' };
/**
 * Spread first in a tool's fields, so that a test can replace a single condition after it, as
 * `chmod` does with the capabilities and `ftp_read` with the kinds.
 */
const onHosts = { targetKinds: ['terminal'], requiredCapabilities: ['file.read'] } as const;
const lastAnswer = () => agent.questions.at(-1)?.text;

// Each row gives the bound targets, the tool, its arguments and a part of the expected reason. The
// first two rows differ in where they fail: `{` can't be parsed, while a list can be but is no
// object.
test.each<[string, AgentResourceRef[], name: string, args: unknown, reason: string]>([
  ['arguments that are no JSON', [WEB], 'read', '{', '工具参数不是合法的 JSON 对象'],
  ['arguments that are a list', [WEB], 'read', [], '工具参数不是合法的 JSON 对象'],
  // A call without its arguments could only fail, so nobody is asked about it either.
  ['a command that is missing', [WEB], 'exec', {}, '缺少工具参数：command、lines'],
  ['a command that is no text', [WEB], 'exec', { command: [], lines: 1 }, '缺少工具参数：command'],
  [
    'arguments that the tool does not know',
    [WEB],
    'exec',
    { command: 'ls', lines: 1, path: '/tmp', steps: [{ name: 'a', to: 'b' }] },
    '未知的工具参数：path、steps[0].to',
  ],
  [
    'a command that writes what stands for a secret',
    [WEB],
    'exec',
    { command: 'echo password=[redacted] >.env', lines: 1 },
    '写入后原值会丢失',
  ],
  ['no target where there are two', [WEB, MAIL], 'read', {}, 'TARGET_REQUIRED'],
  ['no target where there is none', [], 'read', {}, '未绑定可用于此工具的目标资源'],
  ['a target of somebody else', [WEB], 'read', { targetRef: MAIL }, '不属于当前 Agent 运行'],
  ['a target that is none', [WEB], 'read', { targetRef: { kind: 'terminal' } }, 'targetRef缺少 connectionId'],
  ['a host for a tool of FTP servers', [WEB], 'ftp_read', {}, '不支持目标类型：terminal'],
  [
    'what an earlier version kept of this machine',
    [RETIRED],
    'read',
    {},
    'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
  ],
  ['what the host cannot do', [WEB], 'chmod', {}, '目标资源缺少工具 chmod 所需能力'],
  ['a way that does not lead there', [WEB], 'by_ftp', {}, '目标资源不支持工具 by_ftp 的执行方式'],
  ['the web where it is not allowed', [WEB], 'search', {}, '未启用平台能力：knowledge.web.search'],
  ['this machine', [WEB], 'local_read', {}, 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE'],
])('the model is told that it cannot have %s, and goes on', async (_, targets, name, args, reason) => {
  // All tools are offered for each row, so that the rows differ in nothing but the targets and the
  // call.
  offer('read', onHosts);
  const steps = { type: 'array', items: schemaOf({ name: { type: 'string' } }) };
  const properties = { command: { type: 'string' }, lines: { type: 'integer' }, steps };
  // With both names required, `{}` is answered with `command、lines`, while a `command` of the
  // wrong type next to a good `lines` is answered with `command` alone. The schema of `steps`
  // knows only `name`, which is why `to` is reported by its full place, `steps[0].to`.
  const parameters = schemaOf(properties, ['command', 'lines']);
  offer('exec', {
    ...onHosts,
    risk: 'destructive',
    definition: { name: 'exec', description: '', parameters },
  });
  offer('ftp_read', { ...onHosts, targetKinds: ['ftp'] });
  offer('chmod', { ...onHosts, requiredCapabilities: ['file.chmod'] });
  // The kind and the capability fit WEB here, so the refusal can come only from the way of
  // execution.
  offer('by_ftp', { ...onHosts, executionAdapterIds: ['ftp'] });
  offer('search', { requiredPlatformCapabilities: ['knowledge.web.search'] });
  // `terminal` is among the kinds so that WEB isn't refused for its kind, and the refusal has to
  // come from the tool being one for this machine.
  offer('local_read', { localExecutionClass: 'read', targetKinds: ['local', 'terminal'] });
  agent.script.push({ toolCalls: [{ name, arguments: args }] }, { text: 'I see' });
  const runId = agent.start({ boundTargets: targets });
  // A refusal is an answer to the model and not the end of the run: the second scripted answer is
  // reached. For `exec`, which is destructive, it also shows that nobody was asked, or the launch
  // would have stopped at `waiting_approval`.
  expect(await agent.launch(runId)).toEqual({ status: 'completed', content: 'I see' });
  // The advice is taken out first, because the rest is compared as a whole and only some refusals
  // carry advice.
  const { advice, ...told } = JSON.parse(lastAnswer() ?? '');
  expect(told).toEqual({ ok: false, error: expect.stringContaining(reason) });
  // A code alone tells the model nothing, so it gets advice as well.
  expect(advice !== undefined).toBe(reason.startsWith('LOCAL_'));
  const rejected = agent.events(runId).find(({ type }) => type === 'tool_call_rejected');
  expect(rejected).toMatchObject({
    state: 'tool_validating',
    payload: { toolName: name, reason: expect.stringContaining(reason) },
  });
  // A call refused this early gets no row in the store. A call that the mode forbids does get one,
  // with the status `denied`, as a later test shows.
  expect(agent.store.listToolCalls(runId)).toEqual([]);
  expect(done).toEqual([]);
});

test('a folder with a slash at its end is the same folder, for the guard, too', async () => {
  const definition = { name: 'read', description: '', parameters: schemaOf({ path: { type: 'string' } }) };
  offer('read', { ...onHosts, definition, paths: { path: 'read' } });
  const ask = (path: string) => ({ toolCalls: [{ name: 'read', arguments: { path } }] });
  // In "auto" the first two reads run unasked, with `/var/log/` cut to `/var/log` and `/` left
  // whole. The third must stop the run although its slash hides that the path ends in `.env`.
  agent.script.push(ask('/var/log/'), ask('/'), ask('/srv/.env/'));
  const runId = agent.start({ permissionMode: 'auto' });
  expect(await agent.launch(runId)).toMatchObject({ status: 'waiting_approval' });
  expect(done).toMatchObject([{ path: '/var/log' }, { path: '/' }]);
});

test.each(['auto', 'confirm'] as const)(
  'in "%s" each call as root asks, until the person allows all that reads, or all that changes something, on a server',
  async (permissionMode) => {
    const parameters = schemaOf({ asRoot: { type: 'boolean' } });
    // The risks come in two pairs: a grant given for `read` has to cover `list`, and one given for
    // `write` has to cover `move`, but neither pair may cover the other.
    const risks = { list: 'read', read: 'controlled', write: 'write', move: 'write' } as const;
    for (const [name, risk] of Object.entries(risks))
      offer(name, { ...onHosts, risk, definition: { name, description: '', parameters } });
    // A step without a scope is asked about and allowed once, a step with a scope is asked about
    // and allowed with it, and an empty scope means that no question is expected. So in "confirm"
    // the questions come at steps 0, 1 and 4, and in "auto" at 0, 1, 4, 5, 6 and 8. The steps on
    // MAIL show that a grant for WEB ends at that server.
    const steps = [
      ...[['read'], ['read', 'tool_run'], ['list', ''], ['read', ''], ['list', 'once', MAIL]],
      ...(permissionMode === 'auto'
        ? [['write'], ['write', 'tool_run'], ['move', ''], ['move', 'once', MAIL]]
        : []),
    ] as [name: string, scope?: AgentGrantScope | '', targetRef?: AgentResourceRef][];
    const answers = steps.map(([name, _scope, targetRef = WEB]) => ({
      toolCalls: [{ name, arguments: { asRoot: true, targetRef } }],
    }));
    agent.script.push(...answers, { text: 'done' });
    const runId = agent.start({ permissionMode, boundTargets: [WEB, MAIL] });
    const asked: unknown[] = [];
    let outcome = await agent.launch(runId);
    while (outcome.status === 'waiting_approval') {
      // Each answer of the model holds one call and all calls before it have been carried out, so
      // the length of `done` is the index of the step that waits.
      const [, scope = 'once'] = steps[done.length] ?? [];
      asked.push(done.length);
      // An empty scope becomes `once` here, so that a question nobody expected is still answered.
      // The loop then goes on, and the surplus index shows up when `asked` is compared.
      agent.store.decideToolCall(runId, outcome.pendingToolCall.id, {
        approved: true,
        scope: scope || 'once',
      });
      outcome = await agent.launch(runId);
    }
    expect(done).toHaveLength(steps.length);
    expect(asked).toEqual(steps.flatMap(([, scope], at) => (scope === '' ? [] : at)));
  },
);

test.each(['a call', 'the first look at the server'])(
  'once %s has shown that sudo wants a password, nobody is asked about root there',
  async (source) => {
    const definition = {
      name: 'exec',
      description: '',
      parameters: schemaOf({ asRoot: { type: 'boolean' } }),
    };
    const isCall = source === 'a call';
    const execute: AgentTool['execute'] = async () => {
      // In the first case the tool itself finds out that root can't be had. In the second it
      // succeeds, and the knowledge has to come from the look at the server instead.
      if (isCall) throw new NoRoot('sudo: a password is required');
      return { ok: true, data: 'done' };
    };
    offer('exec', { ...onHosts, definition, risk: 'destructive', approvalScopes: ['once'], execute });
    const ask = (targetRef: AgentResourceRef, asRoot = true) => ({
      toolCalls: [{ name: 'exec', arguments: { asRoot, targetRef } }],
    });
    // The first call asks for root only in the first case. The second call is the one that must be
    // refused without a question, and the third must be asked about, since what is known of WEB
    // says nothing about MAIL.
    agent.script.push(ask(WEB, isCall), ask(WEB), ask(MAIL));
    const command = async () => ({ stdout: `sudo=${SUDO_REFUSES}\n`, stderr: '', exitCode: 0 });
    // The changed router is given to the second launch, which is the one that carries out the
    // first call. The first launch stops at the question before it.
    const executionRouter = { ...agent.dependencies.executionRouter, command } as never;
    const runId = agent.start({ boundTargets: [WEB, MAIL] });
    const first = await agent.launch(runId);
    if (first.status !== 'waiting_approval') throw new Error(first.status);
    agent.store.decideToolCall(runId, first.pendingToolCall.id, { approved: true, scope: 'once' });
    const next = await agent.launch(runId, {}, { executionRouter });
    expect(next).toMatchObject({ pendingToolCall: { arguments: expect.stringContaining('mail') } });
    expect(lastAnswer()).toContain('让用户自己执行');
  },
);

test('in "auto" every change asks once the person has said no, and the model is told to seek no other way', async () => {
  offer('read', onHosts);
  offer('write', { ...onHosts, risk: 'write' });
  offer('exec', { ...onHosts, risk: 'destructive', approvalScopes: ['once'] });
  const ask = (...names: string[]) => ({ toolCalls: names.map((name) => ({ name, arguments: {} })) });
  // First `write` runs unasked and `exec` stops the run. After the no, `read` still runs unasked,
  // but the same `write` now asks. That makes two calls in `done`: the first `write` and the
  // `read`.
  agent.script.push(ask('write', 'exec'), ask('read', 'write'));
  const runId = agent.start({ permissionMode: 'auto' });
  expect(await agent.launch(runId)).toMatchObject({ pendingToolCall: { name: 'exec' } });
  decide(runId, false);
  expect(await agent.launch(runId)).toMatchObject({ pendingToolCall: { name: 'write' } });
  expect(done).toHaveLength(2);
  expect(JSON.stringify(agent.questions.at(-1)?.body)).toContain('不要用其他工具或命令达到同样的目的');
});

test('a tool that does not exist and one that the mode forbids are answered, too, and the rest is carried out', async () => {
  offer('read', onHosts);
  offer('write', { ...onHosts, risk: 'write' });
  const names = ['made_up', 'write', 'read'];
  agent.script.push({ toolCalls: names.map((name) => ({ name, arguments: {} })) }, { text: 'done' });
  const runId = agent.start({ permissionMode: 'read_only' });
  await agent.launch(runId);
  // The pattern also holds the order: the answers stand in the order of the calls, whether a call
  // was refused, forbidden or carried out.
  expect(JSON.stringify(agent.questions[1]?.body)).toMatch(/工具不存在：made_up.*安全策略禁止此工具.*done/);
  // The tool that doesn't exist has left no row, while the forbidden one is kept as denied.
  expect(agent.store.listToolCalls(runId)).toMatchObject([
    { toolName: 'write', status: 'denied', approval: 'denied' },
    { toolName: 'read', status: 'completed', approval: 'not_required' },
  ]);
  expect(done).toEqual([{ targetRef: WEB }]);
});

test('who chooses a stricter mode is asked from the next call on, also by a task that began in another', async () => {
  const choose = (mode: string) => requireHandle('store').set('app.agent.permissionMode', mode);
  const work: AgentTool['execute'] = async (_context, args) => {
    done.push(args);
    // The mode changes while the first call is running. The second call comes from the same answer
    // of the model, so it is asked about only if the mode is read anew for each call.
    choose('confirm');
    return { ok: true };
  };
  agent.tools.register(tool('work', work, { risk: 'write' }));
  agent.script.push({ toolCalls: [1, 2].map((step) => ({ name: 'work', arguments: { step } })) });
  const runId = agent.start({ permissionMode: 'full_access' });
  expect(await agent.launch(runId)).toMatchObject({ status: 'waiting_approval' });
  expect(done).toEqual([{ step: 1 }]);
  // A task never gets more rights than it began with, either.
  choose('full_access');
  const next = agent.start({ permissionMode: 'read_only' });
  // The setting is now wider than what the run began with. The write still isn't carried out, so
  // the stricter of the two counts.
  choose('full_access');
  agent.script.push({ toolCalls: [{ name: 'work', arguments: { step: 3 } }] }, { text: 'done' });
  await agent.launch(next);
  expect(done).toEqual([{ step: 1 }]);
});

test('once a secret was read, another machine is asked about once, and what goes out to the world each time', async () => {
  const reading = { ...onHosts, risk: 'controlled', paths: { path: 'read' } } as const;
  offer('read', reading);
  const looked: unknown[] = [];
  const look: AgentTool['look'] = async (_context, { path }) => {
    // Notes each look, so that the end of the test can show that there was none, although one of
    // the questions is about this very tool.
    looked.push(path);
    return undefined;
  };
  offer('look', { ...onHosts, paths: { path: 'look' }, look });
  offer('search', { risk: 'controlled', sendsOut: true });
  const call = (name: string, args: object) => ({ name, arguments: args });
  const onMail = { targetRef: MAIL };
  // The place in this list is the number that `asked` records. Call 0 goes out unasked because no
  // secret has been read yet. Call 2 is asked about for its path, call 3 stays on the machine of
  // the secret, call 4 asks for MAIL, and call 5 is covered by that yes. Calls 6 and 7 go out to
  // the world, so each asks again.
  const calls = [
    call('search', { query: 'before' }),
    call('look', onMail),
    call('read', { targetRef: WEB, path: '/srv/.env' }),
    call('look', { targetRef: WEB }),
    call('look', onMail),
    call('look', { ...onMail, path: 'aHVudGVyMg==' }),
    call('search', { query: 'a' }),
    call('search', { query: 'b' }),
  ];
  agent.script.push({ toolCalls: calls }, { text: 'done' });
  const runId = agent.start({ permissionMode: 'auto', boundTargets: [WEB, MAIL] });
  const asked: unknown[] = [];
  while ((await agent.launch(runId)).status === 'waiting_approval') {
    // The loop counts on the first approval in the list being the one that waits.
    const { toolCallId = '', arguments: args = '' } = agent.store.listApprovals(runId)[0] ?? {};
    asked.push([done.length, JSON.parse(args).path ?? JSON.parse(args).query]);
    agent.store.decideToolCall(runId, toolCallId, { approved: true });
  }
  expect(asked).toEqual([
    [2, '/srv/.env'],
    [4, undefined],
    [6, 'a'],
    [7, 'b'],
  ]);
  expect(done).toHaveLength(calls.length);
  expect(looked).toEqual([]);
  // A task that follows this one is told its answer, and another one may be reminded of it.
  for (const run of [{ parentRunId: runId }, { rememberedRunIds: ['gone', runId] }]) {
    // No secret is read in this new run, so the question can come only from the run it follows or
    // is reminded of. The id `gone` belongs to no run and must not hide the one after it.
    agent.script.push({ toolCalls: [call('search', { query: 'c' })] });
    const next = agent.start({ permissionMode: 'auto', ...run });
    expect(await agent.launch(next)).toMatchObject({ status: 'waiting_approval' });
  }
});

test('what a call would act on is looked at right before the question, and a yes holds while the same is found', async () => {
  let found = 'one';
  const looks: unknown[] = [];
  const look: AgentTool['look'] = async ({ unaskedChanges }) => {
    looks.push(unaskedChanges);
    if (found === 'gone') throw new Refusal('nothing there');
    // `before` differs with each look while `sha256` stays the same as long as `found` does. A yes
    // that compared the whole result would never hold for a second call.
    return { sha256: found, files: [{ path: '/tmp/a', before: `${looks.length}` }] };
  };
  const parameters = schemaOf({ path: { type: 'string' } });
  const definition = { name: 'work', description: '', parameters };
  offer('work', { ...onHosts, risk: 'write', look, definition, paths: { path: 'write' } });
  const calls = (...args: object[]) => ({ toolCalls: args.map((one) => ({ name: 'work', arguments: one })) });
  const args = { path: '/tmp/a' };
  // The model can't claim by itself what was found: `found` in its arguments is an unknown
  // argument. The loop adds it later, which is why `done` shows it.
  agent.script.push(calls({ ...args, found: { sha256: 'one' } }), calls(args));
  const runId = agent.start();
  expect(await agent.launch(runId)).toMatchObject({ status: 'waiting_approval' });
  expect(agent.events(runId).find(({ type }) => type === 'tool_call_rejected')?.payload.reason).toContain(
    '未知的工具参数：found',
  );
  const callId = agent.store.listApprovals(runId)[0]?.toolCallId ?? '';
  agent.store.decideToolCall(runId, callId, { approved: true, scope: 'call_signature' });
  // The model asks for the same call again. First it would act on the same thing, then there is nothing any
  // more, then it would act on something else.
  const then = (next: string, answer: object) => () => {
    // The script runs this when the model is asked, so the change happens after the call before it
    // has ended, and not when the script is written.
    found = next;
    return answer as ReturnType<typeof calls>;
  };
  agent.script.push(then('one', calls(args)), then('gone', calls(args)), then('two', calls(args)));
  expect(await agent.launch(runId)).toMatchObject({ status: 'waiting_approval' });
  const told = { ...args, targetRef: WEB, found: { sha256: 'one' } };
  expect(done).toMatchObject([told, told]);
  expect(lastAnswer()).toContain('nothing there');
  // One look belongs to the first question and one to each of the three repeated calls: the same
  // thing, nothing there, and something else. Carrying out the approved call adds none here.
  expect(looks).toHaveLength(4);

  // A call that nobody is asked about isn't looked at first either.
  agent.script.splice(0, Infinity, calls(args), { text: 'done' });
  // `found` is still `two`, so a look would have succeeded and been counted. In "auto" this change
  // isn't asked about and the count stays at 4.
  await agent.launch(agent.start({ permissionMode: 'auto' }));
  expect(looks).toHaveLength(4);
});

test('a command is shown with what earlier tasks have changed unasked, until the person has seen it', async () => {
  const parameters = schemaOf({ path: { type: 'string' } });
  const definition = { name: 'write', description: '', parameters };
  offer('write', { ...onHosts, risk: 'write', definition, paths: { path: 'write' } });
  const changes: unknown[] = [];
  const sha256 = 'b5bb9d8014a0f9b1d61e21e796d78dccdf1352f23cd32812f4850b878ae4944c';
  const look: AgentTool['look'] = async ({ unaskedChanges }) => {
    changes.push(...unaskedChanges);
    return { changed: [{ path: '/tmp/tool', sha256 }] };
  };
  const command: Partial<AgentTool> = { ...onHosts, requiredCapabilities: ['command.exec'] };
  offer('exec', { ...command, risk: 'destructive', approvalScopes: ['once'], look });
  // Each call gets a run of its own, so what the command is shown must have been kept beyond the
  // run that made the change. The early return is for a call that nobody was asked about.
  const run = async (name: string, args: object) => {
    agent.script.push({ toolCalls: [{ name, arguments: args }] }, { text: 'done' });
    const runId = agent.start({ permissionMode: 'auto' });
    const { status } = await agent.launch(runId);
    if (status !== 'waiting_approval') return;
    decide(runId, true);
    await agent.launch(runId);
  };
  await run('write', { path: '/tmp/tool' });
  await run('exec', {});
  await run('exec', {});
  // The first command finds the change with nothing seen. Its look reports the hash, the person
  // says yes, and the second command gets the same change with that hash under `seen`.
  expect(changes).toMatchObject([
    { path: '/tmp/tool', seen: [] },
    { path: '/tmp/tool', seen: [sha256] },
  ]);
});

test.each([
  ['a command', 'exec', {}, ['/srv/a/app/run', '/srv/a/notes', '/srv/a/app']],
  ['a move', 'move', { oldPath: '/srv/a/app', newPath: '/srv/a/live' }, ['/srv/a/app/run', '/srv/a/app']],
])('what %s may have run is shown where it lies by now', async (_, last, args, shown) => {
  const offerChange = (name: string, paths: AgentTool['paths'], asking: Partial<AgentTool> = {}) => {
    // The schema is made from the names in `paths`, so each tool takes just its path arguments,
    // and `exec` takes none.
    const properties = Object.keys(paths).map((argument) => [argument, { type: 'string' }]);
    const definition = { name, description: '', parameters: schemaOf(Object.fromEntries(properties)) };
    offer(name, { ...onHosts, risk: 'write', definition, paths, ...asking });
  };
  offerChange('write', { path: 'write' });
  const moving = { oldPath: 'move', newPath: 'replace' } as const;
  offerChange('rename', moving);
  const paths: string[] = [];
  const look: AgentTool['look'] = async ({ unaskedChanges }) => {
    paths.push(...unaskedChanges.map(({ path }) => path));
    return undefined;
  };
  const asking: Partial<AgentTool> = { risk: 'destructive', approvalScopes: ['once'], look };
  // It has the same paths as `rename`, but it is destructive and can be allowed only once, so the
  // grant for the folder doesn't cover it and it has to ask.
  offerChange('move', moving, asking);
  offerChange('exec', {}, { ...asking, requiredCapabilities: ['command.exec'] });
  // `/srv/a/seen` is asked about and so is missing from what is shown later. `/srv/a/new/run` is
  // written unasked and then moves with its folder, so it is shown as `/srv/a/app/run`. The
  // command is shown `/srv/a/notes` too, but the move isn't, as that file lies outside the folder
  // being moved.
  const toolCalls = [
    { name: 'write', arguments: { path: '/srv/a/seen' } },
    { name: 'write', arguments: { path: '/srv/a/new/run' } },
    { name: 'write', arguments: { path: '/srv/a/notes' } },
    { name: 'rename', arguments: { oldPath: '/srv/a/new', newPath: '/srv/a/app/' } },
    { name: last, arguments: args },
  ];
  agent.script.push({ toolCalls });
  const runId = agent.start({ permissionMode: 'auto' });
  const first = await agent.launch(runId);
  if (first.status !== 'waiting_approval') throw new Error(first.status);
  // The first change of the folder is shown, and the yes is to all that follow.
  expect(first.pendingToolCall).toMatchObject({ areas: ['/srv/a'] });
  const areas = [markOfArea('/srv/a')];
  agent.store.decideToolCall(runId, first.pendingToolCall.id, { approved: true, scope: 'tool_run', areas });
  // The run gets as far as the last call, so the two writes and the rename before it needed no
  // further question.
  expect(await agent.launch(runId)).toMatchObject({ pendingToolCall: { name: last } });
  expect(paths).toEqual(shown);
});

test('a command is shown with what was written over FTP, since one machine can have two names', async () => {
  const site: AgentResourceRef = { kind: 'ftp', connectionId: 'site' };
  const definition = { name: 'put', description: '', parameters: schemaOf({ path: { type: 'string' } }) };
  offer('put', { ...onHosts, targetKinds: ['ftp'], risk: 'write', definition, paths: { path: 'write' } });
  const changes: unknown[] = [];
  const look: AgentTool['look'] = async ({ unaskedChanges }) => {
    changes.push(...unaskedChanges);
    return undefined;
  };
  const asking = {
    risk: 'destructive',
    approvalScopes: ['once'],
    requiredCapabilities: ['command.exec'],
  } as const;
  offer('exec', { ...onHosts, ...asking, look });
  const put = (path: string) => ({ name: 'put', arguments: { path, targetRef: site } });
  agent.script.push({
    toolCalls: [put('/seen'), put('/run'), { name: 'exec', arguments: { targetRef: WEB } }],
  });
  const runId = agent.start({ permissionMode: 'auto', boundTargets: [WEB, site] });
  expect(await agent.launch(runId)).toMatchObject({ pendingToolCall: { name: 'put' } });
  // Both files lie directly in the root folder, so the yes to `/seen` covers `/run` as well, and
  // `/run` is then written unasked.
  const areas = [markOfArea('/')];
  agent.store.decideToolCall(runId, agent.store.listApprovals(runId)[0]?.toolCallId ?? '', {
    ...{ approved: true, scope: 'tool_run', areas },
  });
  expect(await agent.launch(runId)).toMatchObject({ pendingToolCall: { name: 'exec' } });
  // The command runs on WEB and the change was made on `site`, yet it is shown. `/seen` is left
  // out because the person was asked about it.
  expect(changes).toMatchObject([{ ref: site, path: '/run' }]);
});

/**
 * Holds one secret after a name and one in a quoted argument with a space, so comparing the whole
 * command later shows that both came back unharmed.
 */
const COMMAND = 'docker run -e TOKEN=Tr0ub4dor image "--password=x y"';

/**
 * Brings a run to the point where `exec` waits for the person and `read` stands behind it in the
 * same answer. Nothing may have been done yet, so a later call doesn't overtake the one that
 * waits.
 */
async function pauseForCommand(): Promise<string> {
  offer('exec', { ...onHosts, risk: 'destructive', approvalScopes: ['once'] });
  offer('read', onHosts);
  const exec = { name: 'exec', arguments: { command: COMMAND } };
  agent.script.push({ toolCalls: [exec, { name: 'read', arguments: {} }] }, { text: 'done' });
  const runId = agent.start();
  const outcome = await agent.launch(runId);
  expect(outcome).toMatchObject({ status: 'waiting_approval', pendingToolCall: { name: 'exec' } });
  expect(agent.store.requireRun(runId).status).toBe('waiting_approval');
  expect(done).toEqual([]);
  return runId;
}

/**
 * Gives no scope and decides on the first approval listed. It is declared below tests that use it,
 * which works because their bodies run after the module has loaded.
 */
const decide = (runId: string, approved: boolean) =>
  agent.store.decideToolCall(runId, agent.store.listApprovals(runId)[0]?.toolCallId ?? '', { approved });

test('what the person approves is carried out exactly, once, and its secret is never stored', async () => {
  const runId = await pauseForCommand();
  // Until the person has decided, another launch changes nothing.
  expect(await agent.launch(runId)).toMatchObject({ status: 'waiting_approval' });
  decide(runId, true);
  // The run keeps the resources that it started with, whatever is known of them by now.
  const boundResources = [{ ...snapshotOf(WEB), capabilities: [] }];
  // If these resources were taken over, both tools would miss `file.read` and be refused. That
  // both are carried out shows that the run has kept its own.
  expect(await agent.launch(runId, { boundResources })).toEqual({ status: 'completed', content: 'done' });
  expect(done).toEqual([{ command: COMMAND, targetRef: WEB }, { targetRef: WEB }]);
  expect(agent.store.listApprovals(runId)).toMatchObject([{ status: 'approved' }]);
  // The checkpoint holds what the store may not, so it has to be gone once the run has ended.
  expect(agent.checkpoints.get(runId)).toBeUndefined();
  const folder = join(requireHandle('shell').facts.userData, 'db');
  // Searches the raw bytes of each file in the folder, so a trace left outside the tables would be
  // found as well.
  for (const file of readdirSync(folder))
    expect(readFileSync(join(folder, file)).includes('Tr0ub4dor')).toBe(false);
});

test('what the person denies is not carried out, and the rest of the answer is', async () => {
  const runId = await pauseForCommand();
  decide(runId, false);
  await agent.launch(runId);
  expect(done).toEqual([{ targetRef: WEB }]);
  expect(JSON.stringify(agent.questions[1]?.body)).toContain('用户拒绝了此工具调用');
});

test('a deletion that was to follow on a backup is not even asked about once that one has failed', async () => {
  const change: Partial<AgentTool> = { ...onHosts, risk: 'destructive', approvalScopes: ['once'] };
  agent.tools.register(tool('backup', async () => ({ ok: false, error: 'disk full' }), change));
  offer('look', onHosts);
  offer('delete', change);
  const toolCalls = ['backup', 'look', 'delete'].map((name) => ({ name, arguments: {} }));
  agent.script.push({ toolCalls }, { text: 'the disk is full' });
  const runId = agent.start();
  expect(await agent.launch(runId)).toMatchObject({ status: 'waiting_approval' });
  decide(runId, true);
  expect(await agent.launch(runId)).toEqual({ status: 'completed', content: 'the disk is full' });
  // The one entry is `look`: `backup` has its own `execute` that notes nothing, and `delete` was
  // refused. A failed change holds back the change after it but not a read.
  expect(done).toHaveLength(1);
  expect(lastAnswer()).toContain('前面的 backup 没有成功');
});

test('after a restart a call without its secrets is not carried out', async () => {
  const runId = await pauseForCommand();
  // Stands for the restart. The store has the command without its secrets, so without the
  // checkpoint it can't be matched with what the person was asked about, and the run fails instead
  // of running something else.
  agent.checkpoints.delete(runId);
  decide(runId, true);
  await expect(agent.launch(runId)).rejects.toThrow('操作与询问时不同，请重新运行任务');
  expect(done).toEqual([]);
  expect(agent.store.requireRun(runId).status).toBe('failed');
});

test('calls that only read go four at a time, and their results arrive in the order of the calls', async () => {
  let running = 0;
  let most = 0;
  agent.tools.register(
    tool(
      'read',
      async (_context, { page, password }) => {
        running += 1;
        most = Math.max(most, running);
        // The later a call began, the sooner it ends.
        for (let turn = 0; turn < 12 - Number(page); turn += 1) await new Promise(setImmediate);
        running -= 1;
        // Tells whether the real password arrived without repeating it in the result.
        return { ok: true, data: { page, found: password === 'hunter2' } };
      },
      { ...onHosts, parallelSafe: true },
    ),
  );
  const pages = Array.from({ length: 10 }, (_, page) => page);
  const calls = pages.map((page) => ({ name: 'read', arguments: { page, password: 'hunter2' } }));
  agent.script.push({ toolCalls: calls }, { text: 'done' });
  const runId = agent.start();
  await agent.launch(runId);
  expect(most).toBe(4);
  // The results are JSON text inside a body that is made into JSON again, hence the backslashes
  // before the quotes. One digit is enough for pages 0 to 9.
  const answers = JSON.stringify(agent.questions[1]?.body).matchAll(/\\"page\\":(\d),\\"found\\":true/g);
  expect([...answers].map(([, page]) => Number(page))).toEqual(pages);
  const completed = agent.events(runId).filter(({ type }) => type === 'tool_call_completed');
  expect(completed.map(({ payload }) => payload.result.data.page)).toEqual(pages);
  const moves = agent.events(runId).filter(({ type }) => type === 'state_changed');
  // Ten calls at four a time still make up one step of the run, so its state changes to
  // `tool_running` once.
  expect(moves.map(({ state }) => state).filter((state) => state === 'tool_running')).toHaveLength(1);
});

test('when one of the calls that read is wrong, each of the others is carried out by itself', async () => {
  offer('read', { ...onHosts, parallelSafe: true });
  const call = (args: unknown) => ({ name: 'read', arguments: args });
  // The broken call stands in the middle, so the calls on both sides of it show that neither is
  // lost with it. It leaves no row, hence two rows for three calls.
  agent.script.push({ toolCalls: [call({ a: 1 }), call('{'), call({ a: 2 })] }, { text: 'done' });
  const runId = agent.start();
  await agent.launch(runId);
  expect(done).toEqual([
    { a: 1, targetRef: WEB },
    { a: 2, targetRef: WEB },
  ]);
  expect(agent.store.listToolCalls(runId)).toHaveLength(2);
});
