/*
 * Runs tasks on the real machine, with bash and a temporary folder, against a model service that
 * answers from a script. The tests share one page, machine and folder, which are set up once. A
 * test queues the model's replies, starts a task and mostly waits for its approval, then decides,
 * stops, revokes or reloads, and polls the store for the outcome. Files stay in the folder between
 * tests, and some later expectations count on what earlier ones left.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { improvise, ModelService } from '../../../../test/peers/model_service';
import { PageDocument } from '../../../../test/peers/page_document';
import { commandsWith, longSleep } from '../../../../test/peers/processes';
import { until } from '../../../../test/peers/until';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';
import { selectModels } from '../../ai/models';
import { addProvider } from '../../ai/providers';
import { listApprovals } from '../history/runs';
import { localAgentOwner } from '../machine/sessions/owner';
import { openThisMachine, type ThisMachine } from '../machine/this_machine';
import { agentStore } from '../records/agent_store';
import { decideCall } from './approve';
import { retryRun } from './retry';
import { revokeLocalExecutions } from './revoke';
import { agentRuns } from './runs';
import { startTask } from './start';
import { stopRun } from './stop';

/**
 * Replies wait in its script array, so a test has to push one before the run asks for it.
 */
const model = new ModelService();
let handles: Handles;
let page: PageDocument;
let machine: ThisMachine;
let target: AgentLocalResourceRef;
let folder: string;
let modelUrl: string;

// The order counts: the page and the folder need the handles' userData, and the provider needs the
// port that the model service listens on.
beforeAll(async () => {
  handles = openHandles();
  page = new PageDocument(handles.userData);
  folder = join(handles.userData, 'work');
  mkdirSync(folder);
  modelUrl = `http://127.0.0.1:${await model.listen()}`;
  const relay = { source: 'relay', relayTemplateId: 'manual-relay', baseUrl: modelUrl } as const;
  const { id } = addProvider({ name: 'Scripted', vendor: 'anthropic', apiKey: 'key', enabled: 1, ...relay });
  selectModels(id, [{ model: 'claude-opus-4-5' }]);
  machine = await openThisMachine();
  const { environments } = await machine.registry.listEnvironments(new AbortController().signal);
  const bash = environments.find(({ shellFamily }) => shellFamily === 'bash');
  if (!bash) throw new Error('this test needs bash');
  target = bash.ref;
});
// The script is emptied only after the runs have settled, so that a reply left over from one test
// can't answer a run of the next.
afterEach(async () => {
  for (const id of agentRuns().ownedBy(page.owner)) agentRuns().stop(id, 'The test is over.');
  await agentRuns().settled(agentRuns().live);
  model.script.length = 0;
});
afterAll(() => {
  page.close();
  model.close();
  handles.close();
});

const call = (command: string) => ({
  name: 'local_command_exec',
  arguments: { command, cwd: folder, missingCapability: 'none has it' },
});

/**
 * Queues two replies, of which the second asks for the command, and prepares a context for the
 * folder. The preparation and the task have separate request ids. The returned request can be sent
 * more than once, as its ids are fixed here.
 */
async function taskFor(command: string) {
  model.script.push(improvise, { toolCalls: [call(command)] });
  const directory = { source: 'explicit', path: folder };
  const request = { requestId: crypto.randomUUID(), target, directory };
  const { contextId } = await machine.contexts.prepareContext(localAgentOwner(page.owner), request);
  const localContexts = [{ target, contextId }];
  return { message: command, requestedRefs: [target], requestId: crypto.randomUUID(), localContexts };
}
async function startWaiting(command: string): Promise<string> {
  const { run } = await startTask(page.owner, await taskFor(command));
  await reaches(run.id, 'waiting_approval');
  return run.id;
}
const reaches = (runId: string, status: string) =>
  until(() => expect(agentStore().getRun(runId)?.status).toBe(status));
const approvalOf = (runId: string) => listApprovals(runId).items[0];
/**
 * Decides on the first approval listed for the run. The scope can be set so that a test can ask
 * for more than is allowed.
 */
const decide = (runId: string, approved = true, scope = 'once') =>
  decideCall(page.owner, runId, approvalOf(runId)?.toolCallId, approved, { scope });
/**
 * Gives undefined while no session is stored, which fails the expectation and has until try again.
 */
const sessionOf = (runId: string) => JSON.parse(agentStore().getRun(runId)?.localSessionStates ?? '[]')[0];

test('a task is started once, however often it is sent, and does what was approved', async () => {
  const task = await taskFor('token=ran; echo $token >> asked');
  // Both calls send the same object, so the request id and the default fingerprint agree, and the
  // second call must get the first one's run.
  const [first, second] = await Promise.all([startTask(page.owner, task), startTask(page.owner, task)]);
  const { id } = first.run;
  expect(second.run.id).toBe(id);
  await reaches(id, 'waiting_approval');
  expect(approvalOf(id)).toMatchObject({
    allowedGrantScopes: ['once'],
    localPreview: { command: task.message, missingCapability: 'none has it' },
  });
  // A refused scope must leave the approval open, as the plain decision below still has to
  // succeed.
  await expect(decide(id, true, 'call_signature')).rejects.toThrow('LOCAL_AGENT_PERMISSION_DENIED');
  // Queued before the approval, because the model is asked again as soon as the command has run.
  model.script.push({ text: 'done' });
  await decide(id);
  await reaches(id, 'completed');
  // The command appends, so a second execution would give two lines. The exact text also shows
  // that the shell variable was expanded.
  expect(readFileSync(join(folder, 'asked'), 'utf8')).toBe('ran\n');
  await until(() => expect(sessionOf(id)).toMatchObject({ state: 'closed', outcome: 'completed' }));
});

test('a slip in an edit is told in words', async () => {
  writeFileSync(join(folder, 'page'), 'a\na\n');
  const edit = { path: join(folder, 'page'), operations: [{ find: 'a', replace: 'b' }] };
  const task = await taskFor('edit');
  // Puts the edit in place of the command call at index 1 and keeps the first reply at index 0.
  model.script.splice(1, 1, { toolCalls: [{ name: 'local_file_write_atomic', arguments: edit }] });
  model.script.push(({ text }) => ({ text }));
  const { run } = await startTask(page.owner, task);
  await reaches(run.id, 'completed');
  expect(agentStore().requireRun(run.id).result).toContain('operations[0].find 出现 2 次（第 1、2 行）');
  // A later test lists the folder and expects only "asked" there.
  rmSync(edit.path);
});

test('a stopped task leaves nothing behind, and can be tried once more in a session of its own', async () => {
  const sleep = longSleep();
  const id = await startWaiting(sleep);
  await decide(id);
  await until(() => expect(commandsWith(sleep)).not.toEqual([]));
  // While the command is still running, a retry is refused.
  await expect(retryRun(page.owner, id, { requestId: crypto.randomUUID() })).rejects.toThrow('可以重新运行');
  stopRun(id);
  await reaches(id, 'cancelled');
  // Checked without polling: once the run reads as cancelled, its process must be gone already.
  // The session's record may close a little later.
  expect(commandsWith(sleep)).toEqual([]);
  await until(() => expect(sessionOf(id)).toMatchObject({ state: 'closed', outcome: 'cancelled' }));

  const options = { requestId: crypto.randomUUID() };
  await expect(retryRun(page.owner, id)).rejects.toThrow('LOCAL_AGENT_INVALID_INPUT');
  // Each call prepares contexts of its own, yet the shared request id makes both fingerprints
  // equal, so one new run comes out.
  const retries = await Promise.all([retryRun(page.owner, id, options), retryRun(page.owner, id, options)]);
  const [next, same] = retries.map(({ run }) => run);
  expect([next?.retryOfRunId, same?.id]).toEqual([id, next?.id]);
  expect(next?.localExecutions?.[0]).toMatchObject({ initialCwd: folder });
});

test('with the permission goes what was asked for, and the run says why', async () => {
  const id = await startWaiting('touch never');
  expect(await revokeLocalExecutions(new AbortController().signal)).toMatchObject({
    affectedRunIds: [id],
  });
  expect(approvalOf(id)).toMatchObject({ status: 'denied', allowedGrantScopes: [] });
  // Revoking stops the run rather than interrupting it, so the reason stands in a run_cancelled
  // event.
  expect(agentStore().getLatestEvent(id, 'run_cancelled')?.payload).toContain('本机执行权限已撤销');
  await expect(decide(id)).rejects.toThrow('此任务没有等待确认的操作');
  expect(existsSync(join(folder, 'never'))).toBe(false);
});

test('a task that waits ends with its document', async () => {
  const id = await startWaiting('touch never');
  page.reload();
  await reaches(id, 'interrupted');
  await until(() => expect(sessionOf(id)).toMatchObject({ state: 'closed', outcome: 'cancelled' }));
  // "asked" comes from the first test; "never" would show that the waiting command ran after all.
  expect(readdirSync(folder)).toEqual(['asked']);
});

test('a yes is carried out also once another model was chosen, which goes on with it', async () => {
  const id = await startWaiting('echo yes >> asked');
  const relay = { source: 'relay', relayTemplateId: 'manual-relay', baseUrl: modelUrl } as const;
  const other = addProvider({ name: 'Other', vendor: 'deepseek', apiKey: 'key', enabled: 1, ...relay });
  selectModels(other.id, [{ model: 'deepseek-v4' }]);
  // Puts the protocol before the text it was sent, so the result shows which provider answered and
  // that the earlier command was passed on to it.
  model.script.push(({ protocol, text }) => ({ text: `${protocol}: ${text}` }));
  await decide(id);
  await reaches(id, 'completed');
  expect(agentStore().requireRun(id).result).toMatch(/^chat: .*echo yes/s);
  // Only the end is matched, as the file already holds the first test's line.
  expect(readFileSync(join(folder, 'asked'), 'utf8')).toMatch(/yes\n$/);
});
