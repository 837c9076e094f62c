/*
 * Takes calls through the whole way a run takes them: prepared by `prepareLocalNativeCall`, then
 * carried out by the tool or by the call itself, on real files in a fresh folder. The tests check
 * that preparing fixes the arguments and changes nothing, that a changed folder or permission
 * stops a call that was already prepared, and that a tool refuses calls made for something else.
 * The store of file changes is shared by all tests, so the counts in it depend on their order.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { nativeCall } from '../../../../test/peers/native_call';
import { wslCall } from '../../../../test/peers/wsl_call';
import { canBeGuest, WslLauncher } from '../../../../test/peers/wsl_launcher';
import { sha256 } from '../../../common/digest';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';
import { LocalAgentContextError } from '../policy/local_errors';
import { AgentFileChangeStore } from '../records/file_changes';
import { createBuiltinAgentTools } from '../tools/catalogue';
import type { LocalCall } from '../tools/local_execution';
import type { AgentTool, AgentToolContext } from '../tools/tool';
import type { LocalNativeCallContext } from './calls/call_context';
import { prepareLocalNativeCall } from './local_call';

let handles: Handles;
let folder = '';
beforeEach(() => {
  handles = openHandles();
  // The temporary folder can itself lie behind a link. Resolved paths are compared with this one
  // below, so it has to be resolved too.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'local-calls-')));
});
afterEach(() => {
  handles.close();
  rmSync(folder, { recursive: true });
});

/**
 * Made once and never emptied. The first two tests expect it to be empty, so a test that records
 * changes has to come after them.
 */
const files = new AgentFileChangeStore();
const { signal } = new AbortController();

function toolOf(name: string): AgentTool {
  // An unknown name throws here, so a misspelt tool can't pass for a refusal by the code under
  // test.
  const tool = createBuiltinAgentTools().get(name);
  if (!tool) throw new Error(name);
  return tool;
}

let calls = 0;
/**
 * Without a context of its own, a call gets a fresh operation id, so that calls of one test aren't
 * taken for the same one. The request copies run, call and target from the context, since a
 * request that differs in one of them is refused.
 */
function prepare(name: string, args: Record<string, unknown>, context?: LocalNativeCallContext) {
  calls += 1;
  const call = context ?? nativeCall(folder, { operationId: `call-${calls}` });
  const { runId, operationId: callId, snapshot } = call;
  const request = { runId, callId, target: snapshot.target, tool: toolOf(name), signal };
  return prepareLocalNativeCall(call, { ...request, arguments: args }, files);
}

/** Carries a prepared call out as a run does, through the tool. */
const carryOut = (name: string, localCall: LocalCall, args = {}) =>
  toolOf(name).execute(
    { targetRef: localCall.arguments.targetRef, localCall, signal } as AgentToolContext,
    args,
  );
const changes = () => files.list({ runId: 'run' });

test('what was resolved is what gets approved, to the last argument', async () => {
  mkdirSync(join(folder, 'work'));
  writeFileSync(join(folder, 'notes'), 'old');
  // One context serves all preparations of this test, so the digests can differ through the
  // arguments alone.
  const context = nativeCall(join(folder, 'work'));
  const write = { path: '../notes', expectedSha256: sha256('old'), content: 'new' };
  const first = await prepare('local_file_write_atomic', write, context);
  expect(first.arguments).toMatchObject({ cwd: join(folder, 'work'), path: join(folder, 'notes') });
  // Nobody can change the text after its approval.
  expect(() => Object.assign(first.arguments, { content: 'other' })).toThrow(TypeError);
  // The resolved arguments now hold full paths in place of `../notes`. Preparing them again must
  // give the same digest, or an approval could not be matched with its call.
  const again = await prepare('local_file_write_atomic', first.arguments, context);
  expect(again.digest()).toBe(first.digest());
  const other = { ...first.arguments, content: 'newer' };
  expect((await prepare('local_file_write_atomic', other, context)).digest()).not.toBe(first.digest());
  // Three calls have been prepared by now and none carried out, so the old text must still be
  // there.
  expect(readFileSync(join(folder, 'notes'), 'utf8')).toBe('old');
  expect(changes()).toEqual([]);
});

test('nothing is created once the folder or the permission has changed, and the reason is told', async () => {
  const work = join(folder, 'work');
  mkdirSync(work);
  let hasPermission = true;
  const prepareCreate = (path: string) => {
    const context = nativeCall(work, {
      assertCurrent() {
        if (!hasPermission) throw new LocalAgentContextError('LOCAL_AGENT_AUTHORIZATION_REVOKED');
      },
    });
    return prepare('native_file_create', { path }, context);
  };
  // Both calls are prepared while the folder and the permission are in order, so each refusal
  // below can only come from looking again.
  const [moved, revoked] = await Promise.all([prepareCreate('a'), prepareCreate('b')]);
  const isRefused = async (call: LocalCall, code: string) => {
    // Even asking for the digest checks the call anew, so a call that is out of date can't be
    // approved either. Carrying it out doesn't throw but gives the same code as a result.
    expect(() => call.digest()).toThrow(code);
    expect(await call.execute(signal)).toEqual({ ok: false, error: code, data: { status: 'failed', code } });
  };
  hasPermission = false;
  await isRefused(revoked, 'LOCAL_AGENT_AUTHORIZATION_REVOKED');
  // Given back, so that the next refusal has the folder as its reason and not the permission.
  hasPermission = true;
  renameSync(work, join(folder, 'before'));
  // The new folder has the same path but is another one. A check of the path alone would let the
  // call through.
  mkdirSync(work);
  await isRefused(moved, 'LOCAL_AGENT_DIRECTORY_INVALID');
  // Looks into the moved folder and into its replacement, since the file could wrongly have been
  // created in either.
  expect(['work', 'before'].flatMap((name) => readdirSync(join(folder, name)))).toEqual([]);
  expect(changes()).toEqual([]);
});

test('a file is created, read, written, taken back and thrown away by the tools of a run', async () => {
  const call = async (name: string, args: Record<string, unknown>) => {
    const result = await carryOut(name, await prepare(name, args));
    expect(result).toMatchObject({ ok: true });
    return result.data as Record<string, unknown>;
  };
  await call('native_file_create', { path: 'notes' });
  expect(await call('native_file_read', { path: './notes' })).toMatchObject({ content: '' });
  // The digest of the still empty file. It serves for the write and, once the rollback has emptied
  // the file again, for the deletion.
  const { sha256: expectedSha256 } = await call('native_file_stat', { path: 'notes' });
  const { changeId } = await call('local_file_write_atomic', {
    path: 'notes',
    expectedSha256,
    content: 'new',
  });
  expect(readFileSync(join(folder, 'notes'), 'utf8')).toBe('new');
  await call('local_file_rollback', { changeId });
  expect(readFileSync(join(folder, 'notes'), 'utf8')).toBe('');
  // The file was created, written and taken back, yet the list holds two entries.
  expect(changes()).toHaveLength(2);
  // Asked again, because the write and the rollback have touched the file since the first look.
  const { version } = await call('native_file_stat', { path: 'notes' });
  const drop = { path: 'notes', expectedSha256, expectedVersion: version, mode: 'trash' };
  // The deletion is prepared but not carried out, so the trash of whoever runs the tests stays as
  // it is.
  expect(await prepare('local_file_delete', drop)).toMatchObject({ arguments: { mode: 'trash' } });
});

test('the other tools tell where a run works, and run its commands', async () => {
  const context = await carryOut('native_resource_context', await prepare('native_resource_context', {}));
  expect(context).toMatchObject({
    ok: true,
    data: {
      cwd: folder,
      initialCwd: folder,
      permissionMode: 'confirm',
      environment: { shellFamily: 'bash' },
    },
  });
  const command = { command: 'pwd', cwd: '.', missingCapability: 'none has it' };
  // Prepared with `pwd` and carried out with `id`: the output below is the folder, so the prepared
  // command is the one that ran.
  const prepared = await prepare('local_command_exec', command);
  // Arguments that the model gives now count for nothing.
  const result = await carryOut('local_command_exec', prepared, { command: 'id' });
  expect(result).toMatchObject({ ok: true, data: { stdout: `${folder}\n` } });
  expect(await carryOut('native_system_info', await prepare('native_system_info', {}))).toMatchObject({
    data: { platform: 'linux' },
  });
});

test('a call that is no call of the session is refused', async () => {
  const refused = 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE';
  // Unlike the refusals at execution, those of `prepare` are rejections and not results.
  await expect(prepare('terminal_exec', {})).rejects.toThrow(refused);
  const context = nativeCall(folder);
  // Changes the kind of the environment alone; the target and the snapshot remain those of a
  // native call.
  const inWsl = { ...context, environment: { ...context.environment, environmentKind: 'wsl' as const } };
  await expect(prepare('native_resource_context', {}, inWsl)).rejects.toThrow(refused);
  // With `file.stat` as the sole capability, listing a folder lacks what its tool requires.
  const without = {
    ...context,
    environment: { ...context.environment, capabilities: ['file.stat' as const] },
  };
  await expect(prepare('native_file_list', { path: '.' }, without)).rejects.toThrow(refused);
  // The tool itself is served here, but it doesn't take a `path`, so the code is another one.
  await expect(prepare('native_resource_context', { path: '.' })).rejects.toThrow(
    'LOCAL_AGENT_INVALID_INPUT',
  );
});

// Runs only where a guest can be started; elsewhere the test is skipped.
test.skipIf(!canBeGuest)('a call in a distribution takes the same way', async () => {
  const launcher = new WslLauncher();
  try {
    const context = await wslCall(launcher, launcher.folder);
    const args = { command: 'pwd', cwd: '.', missingCapability: 'nothing else tells it' };
    const command = await prepare('local_command_exec', args, context);
    const { cwdIdentity } = command.arguments;
    expect(await command.execute(signal)).toMatchObject({
      ok: true,
      data: { stdout: `${launcher.folder}\n` },
    });
    // The identity that one call found for its folder is accepted by another tool, as long as it
    // is the same folder.
    const place = await prepare('native_resource_context', { cwd: '.', cwdIdentity }, context);
    expect(await place.execute(signal)).toMatchObject({ ok: true, data: { cwd: launcher.folder } });
  } finally {
    // In `finally`, so that the launcher's files go even when an expectation fails.
    launcher.remove();
  }
});

test.each([
  ['native_resource_context', { ok: false, error: 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE' }],
  ['native_port_list', { ok: false, error: 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE' }],
  ['native_file_read', { ok: false, error: 'LOCAL_AGENT_CONTEXT_MISMATCH' }],
  [
    'local_command_exec',
    {
      ok: false,
      error: 'LOCAL_AGENT_PERMISSION_DENIED',
      data: { status: 'failed', code: 'LOCAL_AGENT_PERMISSION_DENIED' },
    },
  ],
])('%s does nothing that was not prepared for it', async (name, refusal) => {
  // A valid call, but for another tool than those in the table. Three uses of it follow: the right
  // target without the call, the call with a remote target, and both together. The last is not
  // asked of `native_file_read`.
  const prepared = await prepare('native_system_info', {});
  const target = prepared.arguments.targetRef as AgentLocalResourceRef;
  const execute = (context: Partial<AgentToolContext>) =>
    toolOf(name).execute({ signal, ...context } as AgentToolContext, {});
  expect(await execute({ targetRef: target })).toEqual(refusal);
  const remote = { kind: 'terminal', connectionId: '1' } as const;
  expect(await execute({ targetRef: remote, localCall: prepared })).toEqual(refusal);
  if (name !== 'native_file_read')
    expect(await execute({ targetRef: target, localCall: prepared })).toEqual(refusal);
});
