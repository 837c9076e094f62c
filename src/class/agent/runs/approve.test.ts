/*
 * Checks which answers decideCall records and which it refuses without a trace. Before each test a
 * run is stored as waiting for its answer; its id goes into the shared runId, which the helpers
 * for deciding and for reading approvals use. A test that needs another call stores a second run,
 * whose id then replaces the first. Where a yes is refused on its own account, the approval must
 * still be pending, so that the person can answer again.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { PageDocument } from '../../../../test/peers/page_document';
import { accessTo } from '../../../../test/peers/sshd';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { selectModels } from '../../ai/models';
import { addProvider } from '../../ai/providers';
import { addHost, updateHost } from '../../hosts/hosts';
import { listApprovals } from '../history/runs';
import { agentStore } from '../records/agent_store';
import type { NewAgentToolCall } from '../records/tool_call_store';
import { resolveBoundAgentResourceSnapshots } from '../resources/bound_resources';
import { decideCall } from './approve';
import { stopRun } from './stop';

const CALL = {
  id: 'call',
  name: 'terminal_exec',
  arguments: JSON.stringify({ command: 'uptime', missingCapability: 'none' }),
};

let handles: Handles;
let page: PageDocument;
let runId: string;
/**
 * The run is as a restart leaves it: the call has to be read from the disk before anybody can say yes to it.
 */
beforeEach(async () => {
  handles = openHandles();
  page = new PageDocument(handles.userData);
  await waitWith(CALL, { toolVersion: '1.2.0', risk: 'destructive' });
});

async function waitWith(
  call: typeof CALL,
  tool: Pick<NewAgentToolCall, 'toolVersion' | 'risk'>,
  boundTargets: AgentResourceRef[] = [],
) {
  const store = agentStore();
  runId = store.createRun({ conversationId: 'talk', task: 'look', boundTargets }).id;
  const checkpoint = { version: 1, messages: [], iterations: 1, pendingToolCall: call } as const;
  const boundResources = await resolveBoundAgentResourceSnapshots(boundTargets);
  const lists = { boundTargets, boundResources, platformCapabilities: [] };
  // A fresh array takes the place of the readonly one that `as const` makes of the messages above.
  await store.saveCheckpoint(runId, { ...checkpoint, messages: [], ...lists });
  // The row and the checkpoint describe the same call: the row holds its arguments parsed, the
  // checkpoint holds them as text.
  store.createToolCall({
    ...{ runId, callId: 'call', toolName: call.name, ...tool },
    ...{ approval: 'pending', arguments: JSON.parse(call.arguments) },
  });
  // This comes last, since decideCall refuses a run in any other state.
  store.transition(runId, 'waiting_approval');
}
afterEach(() => {
  page.close();
  handles.close();
});

const say = (approved: unknown, options?: object) => decideCall(page.owner, runId, 'call', approved, options);
const approvals = () => agentStore().listApprovals(runId);

test('a decision that the run can’t go on with is not recorded', async () => {
  await expect(say(true)).rejects.toThrow('没有启用的 AI 服务商，请在 AI 设置中配置');
  addModel();
  await expect(say('yes')).rejects.toThrow('Agent 审批参数不合法');
  await expect(say(true, { scope: 'call_signature' })).rejects.toThrow('可能造成破坏的操作只能允许一次');
  // Not awaited, so that this yes is still at work when the no arrives and when the page reloads.
  // The decision is stored only at the launch, so the approval stays pending.
  const first = say(true);
  await expect(say(false)).rejects.toThrow('正在处理此确认');
  page.reload();
  await expect(first).rejects.toThrow('Local caller is not authorized.');
  expect(approvals()).toMatchObject([{ status: 'pending' }]);
});

// launchRun picks the model before it calls decide, so without a model nothing is recorded yet.
// decideCall then stores the denial and the failed run in one transaction.
test('a no needs no model: the run ends with it, and can be started once more', async () => {
  await say(false);
  expect(approvals()).toMatchObject([{ status: 'denied' }]);
  const { status, error } = agentStore().requireRun(runId);
  expect([status, error]).toEqual(['failed', '没有启用的 AI 服务商，请在 AI 设置中配置']);
});

test('a stop wins over a yes that is still being checked', async () => {
  addModel();
  const yes = say(true);
  // The run stops while the yes is being prepared. decideCall reads the state again before it
  // records anything, so the yes can't replace the denial.
  stopRun(runId);
  await expect(yes).rejects.toThrow('此任务没有等待确认的操作');
  expect(approvals()).toMatchObject([{ status: 'denied' }]);
  expect(agentStore().getRun(runId)?.status).toBe('cancelled');
});

test('nobody agrees to what would now reach another machine', async () => {
  addModel();
  const login = { host: 'old.example', port: 22, user: 'root', password: 'a' };
  const host = { ...accessTo(login), name: 'web', osType: 0 };
  const targetRef = { kind: 'terminal', connectionId: addHost(host).id } as const;
  const args = { command: 'reboot', missingCapability: 'none', targetRef };
  const tool = { toolVersion: '1.2.0', risk: 'destructive' } as const;
  await waitWith({ ...CALL, arguments: JSON.stringify(args) }, tool, [targetRef]);
  updateHost(targetRef.connectionId, { ...host, host: 'new.example' });
  await expect(say(true)).rejects.toThrow('地址 old.example:22 → new.example:22');
  expect(approvals()).toMatchObject([{ status: 'pending' }]);
  // With the first address back, the refusal is about the scope and no longer about the address: a
  // destructive call can't be allowed for tool_run either.
  updateHost(targetRef.connectionId, host);
  await expect(say(true, { scope: 'tool_run' })).rejects.toThrow('可能造成破坏的操作只能允许一次');
});

test('a call that has lost a secret can only be denied, also where an approval would cover any such call', async () => {
  addModel();
  const search = { path: '/etc/app.conf', query: 'password=abc123' };
  const call = { ...CALL, name: 'file_search', arguments: JSON.stringify(search) };
  await waitWith(call, { toolVersion: '1.2.0', risk: 'controlled' });
  // An empty list means that not even a single permission is offered, so the yes below, with its
  // default scope once, has to fail too.
  expect(listApprovals(runId).items).toMatchObject([{ status: 'pending', allowedGrantScopes: [] }]);
  await expect(say(true)).rejects.toThrow('只能拒绝');
  expect(approvals()).toMatchObject([{ status: 'pending' }]);
});

function addModel(): void {
  const { id } = addProvider({ vendor: 'anthropic', apiKey: 'key', enabled: 1 });
  selectModels(id, [{ model: 'claude-opus-4-5' }]);
}
