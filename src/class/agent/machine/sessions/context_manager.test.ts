/*
 * Follows local sessions from the preparation of a folder, through the start of a run that uses it
 * up, to the end of the run's last call. The registry and the folders on disk are real, while the
 * terminals and the helper are mocks. A test usually calls `prepare`, passes the context id to
 * `start`, and adds calls with `callIn` that last until it settles them. The states published on
 * the way gather in `states`, which `told` turns into short texts to compare.
 */
import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { until } from '../../../../../test/peers/until';
import { LocalError } from '../../../../local/local_error';
import type { AgentLocalResourceRef } from '../../../../types/agent_resource';
import type { LocalDirectoryIntent, LocalSessionState } from '../../../../types/local_agent_session';
import { JsonStore } from '../../../storage/json_store';
import type { LocalAgentOutcome } from '../../tools/local_execution';
import { UnfinishedNativeRun } from '../commands/native_run';
import { LocalAgentEnvironmentRegistry } from '../environments/environments';
import { LocalAgentContextManager, type LocalStart } from './context_manager';
import type { LocalAgentOwner } from './owner';

/**
 * Makes fixed UUIDs that differ in the last hex digit: 9 ends in `9`, 10 in `a`. From 16 on the
 * text would be one character too long.
 */
const id = (digit: number) => `0000000a-0000-4000-8000-00000000000${digit.toString(16)}`;

let folder: string;
let registry: LocalAgentEnvironmentRegistry;
let contexts: LocalAgentContextManager;
let states: LocalSessionState[];
let target: AgentLocalResourceRef;
let other: AgentLocalResourceRef;
let page: AbortController;
let owner: LocalAgentOwner;
const captureAgentContext = vi.fn();
/**
 * `keepReady` returns this function, so a call to it shows that a session has released the helper.
 */
const letHelperGo = vi.fn();

beforeEach(async () => {
  // The temporary folder may itself lie behind a link. Its real path is taken so that `cwd` can be
  // compared letter by letter.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-sessions-')));
  mkdirSync(join(folder, 'work'));
  const store = new JsonStore({ file: join(folder, 'device-state.json'), defaults: {} });
  const nativeSupport = async () => ['resource.context', 'command.exec'] as const;
  registry = new LocalAgentEnvironmentRegistry({ store, deviceId: id(1), platform: 'linux', nativeSupport });
  states = [];
  contexts = new LocalAgentContextManager({
    registry,
    terminals: () => ({ captureAgentContext }),
    permissionMode: () => 'confirm',
    publish: (_, state) => void states.push(state),
    keepReady: () => letHelperGo,
  });
  page = new AbortController();
  owner = ownerOf(page);
  const { environments } = await registry.listEnvironments(page.signal);
  const [first, second] = environments;
  if (!first || !second) throw new Error('this test needs two shells');
  // Two different shells of the same machine: `other` is a valid target for which no run here has
  // a session.
  [target, other] = [first.ref, second.ref];
});
afterEach(() => rmSync(folder, { recursive: true }));

function ownerOf(document: AbortController, ownerKey = 'page'): LocalAgentOwner {
  const context = { webContentsId: 1, rendererGenerationId: ownerKey };
  // Throws the very reason the page was aborted with, which is why a request made after the abort
  // fails with that code.
  const assertCurrent = () => document.signal.throwIfAborted();
  return { ownerKey, context, signal: document.signal, assertCurrent };
}
const work = (): LocalDirectoryIntent => ({ source: 'explicit', path: join(folder, 'work') });
const prepare = (requestId: string, directory = work(), at = target) =>
  contexts.prepareContext(owner, { requestId, target: at, directory });

/** Starts a run that is stored as soon as it may begin. */
async function start(runId: string, contextId: string, requestId = id(9), requestFingerprint = 'task') {
  // The count returned next to the run id tells whether this request created the run (1) or was
  // given one that exists already (0).
  const create = vi.fn(async (machine: LocalStart) => machine.open(runId));
  const localContexts = [{ target, contextId }];
  const request = { requestId, targets: [target], localContexts, requestFingerprint };
  return [await contexts.consumeContexts(owner, request, create), create.mock.calls.length];
}
/**
 * Takes a new request id each time, so it doesn't clash with the fixed ids that the tests prepare
 * with.
 */
const begin = async (runId = 'run') => start(runId, (await prepare(crypto.randomUUID())).contextId);

/** Registers a call that goes on until the test settles it. */
function callIn(runId: string, operationId = 'call') {
  // The mock ends nothing. A cancelled call therefore stays open until the test settles it, which
  // makes the time between `stopping` and `closed` visible.
  const cancel = vi.fn();
  const { promise, resolve, reject } = promised<LocalAgentOutcome>();
  const { snapshot } = contexts.assertSession(owner, runId, target);
  const operation = { operationId, cancel, settled: promise };
  contexts.registerOperation(owner, runId, snapshot.sessionId, operation);
  return { cancel, settle: resolve, fail: reject };
}
function promised<T>() {
  // The placeholders satisfy the type checker. A promise runs its executor at once, so both are
  // replaced before the function returns.
  let [resolve, reject]: [(value: T) => void, (error: Error) => void] = [() => {}, () => {}];
  const promise = new Promise<T>((...ends) => {
    [resolve, reject] = ends;
  });
  return { promise, resolve, reject };
}
/**
 * `join` writes a missing value as nothing, so a state without outcome and reason ends in two
 * spaces, as in `ready  `.
 */
const told = () => states.map(({ state, outcome, reasonCode }) => [state, outcome, reasonCode].join(' '));

test('what was prepared is what the run gets, and it gets it once', async () => {
  const prepared = await prepare(id(2));
  expect(prepared).toMatchObject({ target, cwd: join(folder, 'work'), permissionMode: 'confirm' });
  // The same request id with the same folder gives the same answer again, while another folder
  // under that id is a conflict.
  expect(await prepare(id(2))).toEqual(prepared);
  await expect(prepare(id(2), { source: 'default' })).rejects.toThrow('LOCAL_AGENT_REQUEST_CONFLICT');

  // Both starts carry the default request id and fingerprint, so they are one request. The second
  // gets the run of the first, and its own `create` isn't called.
  expect(await Promise.all([start('run', prepared.contextId), start('again', prepared.contextId)])).toEqual([
    ['run', 1],
    ['run', 0],
  ]);
  const [snapshot] = contexts.sessions(owner, 'run');
  expect(snapshot).toMatchObject({ initialCwd: join(folder, 'work'), cwdSource: 'explicit', target });
  expect(told()).toEqual(['ready  ']);
  // Three ways to use a spent context: the old request with another task is a conflict, while a
  // new request and a repeated preparation both find the context expired.
  await expect(start('run', prepared.contextId, id(9), 'other task')).rejects.toThrow('REQUEST_CONFLICT');
  await expect(start('next', prepared.contextId, id(8))).rejects.toThrow('LOCAL_AGENT_CONTEXT_EXPIRED');
  await expect(prepare(id(2))).rejects.toThrow('LOCAL_AGENT_CONTEXT_EXPIRED');
});

test.each<[string, () => LocalDirectoryIntent, () => string]>([
  ['home', () => ({ source: 'default' }), homedir],
  ['a relative folder', () => ({ source: 'explicit', path: 'work' }), () => 'LOCAL_AGENT_DIRECTORY_INVALID'],
  [
    'a folder that isn’t there',
    () => ({ source: 'explicit', path: join(folder, 'gone') }),
    () => 'LOCAL_AGENT_DIRECTORY_INVALID',
  ],
  ['the folder of a terminal', () => terminal({ cwd: join(folder, 'work') }), () => join(folder, 'work')],
  ['a terminal without a known folder', () => terminal({ cwd: null }), homedir],
  [
    'a terminal with another shell',
    () => terminal({ executable: process.execPath }),
    () => 'LOCAL_AGENT_DIRECTORY_INVALID',
  ],
  ['a terminal that has ended', () => terminal('LOCAL_SESSION_NOT_READY'), () => 'DIRECTORY_INVALID'],
  ['a terminal of another page', () => terminal('LOCAL_CALLER_FORBIDDEN'), () => 'CALLER_INVALID'],
])('the work begins in %s', async (_, intent, expected) => {
  // A failure becomes text as well, so the one comparison below covers both a folder and an error
  // code.
  const outcome = await prepare(id(2), intent()).then(({ cwd }) => cwd, String);
  expect(outcome).toContain(expected());
});

function terminal(
  state: 'LOCAL_SESSION_NOT_READY' | 'LOCAL_CALLER_FORBIDDEN' | { cwd?: string | null; executable?: string },
): LocalDirectoryIntent {
  // Sets the mock as a side effect, so the table calls this within a test, once `registry` and
  // `target` exist. By default the terminal runs the target's own shell and has no known folder;
  // `state` is spread last and replaces either.
  captureAgentContext.mockImplementation(() => {
    if (typeof state === 'string') throw new LocalError(state);
    const { executable } = registry.getExecutionIdentity(target, page.signal);
    return { sessionId: id(5), executable, distribution: null, cwd: null, ...state };
  });
  return { source: 'terminal', terminalSessionId: id(5) };
}

test('a run doesn’t begin in a folder that has taken the place of the prepared one', async () => {
  const { contextId } = await prepare(id(2));
  // The new folder has the same path but is another directory, so comparing paths alone wouldn't
  // notice the exchange.
  renameSync(join(folder, 'work'), join(folder, 'before'));
  mkdirSync(join(folder, 'work'));
  await expect(start('run', contextId)).rejects.toThrow('LOCAL_AGENT_DIRECTORY_INVALID');
  rmSync(join(folder, 'work'), { recursive: true });
  renameSync(join(folder, 'before'), join(folder, 'work'));
  // No run has come of the first request, so it may be made again.
  expect(await start('run', contextId)).toEqual(['run', 1]);
});

test('a permission that was taken back ends what was prepared and what is at work, and nothing new begins', async () => {
  await begin();
  const { contextId } = await prepare(id(2));
  // Not awaited, so that the permission is taken back while this preparation is still under way.
  const late = prepare(id(3));
  const { cancel, settle } = callIn('run');
  const { signal } = contexts.assertSession(owner, 'run', target);

  registry.advanceAuthorizationEpoch(page.signal);
  // The session is refused as soon as the epoch has moved on, even before `revokeExecutions` stops
  // anything.
  expect(() => contexts.assertSession(owner, 'run', target)).toThrow('LOCAL_AGENT_AUTHORIZATION_REVOKED');
  const { runIds, stopped } = contexts.revokeExecutions();
  expect([runIds, signal.aborted, cancel.mock.calls.length]).toEqual([['run'], true, 1]);
  await expect(late).rejects.toThrow('LOCAL_AGENT_AUTHORIZATION_REVOKED');
  await expect(start('next', contextId, id(8))).rejects.toThrow('LOCAL_AGENT_CONTEXT_EXPIRED');
  expect(() => contexts.assertCanResume(owner, 'run')).toThrow('LOCAL_AGENT_RESUME_UNAVAILABLE');
  // The command has not ended yet.
  expect(told().at(-1)).toBe('stopping  LOCAL_AGENT_AUTHORIZATION_REVOKED');
  settle('cancelled');
  await stopped;
  expect(told().at(-1)).toBe('closed cancelled LOCAL_AGENT_AUTHORIZATION_REVOKED');
  expect(letHelperGo).toHaveBeenCalledOnce();
  // The run has closed, so a second revocation finds nothing left to stop.
  expect(contexts.revokeExecutions().runIds).toEqual([]);
});

test('a session is closed only when nothing of it is left', async () => {
  await begin();
  const gone = promised<void>();
  const { fail } = callIn('run');
  expect(() => callIn('run')).toThrow('LOCAL_AGENT_REQUEST_CONFLICT');
  // The call has failed, but the promise inside the error is still open: something of the command
  // may still be running.
  fail(new UnfinishedNativeRun(gone.promise));
  // The rejection reaches the manager a moment later, so the check is repeated until it has.
  await until(() =>
    expect(() => contexts.assertSession(owner, 'run', target)).toThrow('LOCAL_AGENT_RESULT_UNKNOWN'),
  );
  // Neither stop can succeed while the command isn't known to be gone, and the outcomes they ask
  // for don't count: the session ends as `unknown`.
  const stops = [contexts.stopRun('run', 'failed', null), contexts.stopRun('run', 'completed', null)];
  for (const stop of stops) await expect(stop).rejects.toThrow('LOCAL_AGENT_RESULT_UNKNOWN');
  expect(told()).toEqual(['ready  ', 'stopping  ', 'stopping  LOCAL_AGENT_RESULT_UNKNOWN']);
  // The session then closes by itself, without another call of `stopRun`.
  gone.resolve();
  await until(() => expect(told().at(-1)).toBe('closed unknown LOCAL_AGENT_RESULT_UNKNOWN'));
  expect(contexts.isAtWork('run')).toBe(false);
});

test('a document takes its own runs with it, and nobody else gets at them', async () => {
  await begin();
  const stranger = ownerOf(new AbortController(), 'other page');
  expect(() => contexts.assertSession(stranger, 'run', target)).toThrow('LOCAL_AGENT_CALLER_INVALID');
  expect(() => contexts.assertSession(owner, 'run', other)).toThrow('LOCAL_AGENT_RESUME_UNAVAILABLE');
  // Begun before the page goes, so it fails with the manager's own code. The preparation at the
  // end begins afterwards and gets the reason of the abort.
  const late = prepare(id(3));
  page.abort(new LocalError('LOCAL_CALLER_FORBIDDEN'));
  await expect(late).rejects.toThrow('LOCAL_AGENT_CALLER_INVALID');
  // Another owner's key leaves this run alone, although its page has already been aborted.
  await contexts.invalidateOwner(stranger.ownerKey);
  expect(contexts.isAtWork('run')).toBe(true);
  await contexts.invalidateOwner(owner.ownerKey);
  expect(told().at(-1)).toBe('closed cancelled LOCAL_AGENT_CALLER_INVALID');
  await expect(prepare(id(4))).rejects.toThrow('LOCAL_CALLER_FORBIDDEN');
});

test('a page out of control is held back', async () => {
  // Two preparations may be under way at once, and the third is refused.
  const first = [prepare(id(2)), prepare(id(3))];
  await expect(prepare(id(4))).rejects.toThrow('LOCAL_AGENT_LIMIT_EXCEEDED');
  contexts.cancelPreparation(owner, id(2));
  await expect(first[0]).rejects.toThrow('LOCAL_AGENT_CANCELLED');
  await first[1];
  // One context is ready, these make it 15, and `id(4)` is the sixteenth. The next is refused
  // although none is under way, so contexts that wait for a run are limited too.
  for (let more = 0; more < 14; more += 1) await prepare(crypto.randomUUID());
  // This one takes the place of the cancelled preparation.
  await prepare(id(4));
  await expect(prepare(id(5))).rejects.toThrow('LOCAL_AGENT_LIMIT_EXCEEDED');
});
