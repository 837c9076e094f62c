/*
 * Runs agent tasks through a session store on a simulated page, checking what is sent out and what
 * the session shows afterwards. Every test gets a newly opened page, which is closed again at its
 * end. Single operations are replaced through `page.wire.detours`, and the requests made are read
 * back from `page.wire.calls`. Where something has to happen during a call, the detour either does
 * it itself or returns a promise whose resolver the test keeps in `answer`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type AgentPage, openAgentPage } from '../../../../test/peers/agent_page';
import { until } from '../../../../test/peers/until';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';
import { NO_ANSWER } from '../../../types/service_result';
import { setLocale } from '../../locales';
import { useCloudAccountStore } from '../cloud_account';

// It would load the widgets' styles.
vi.mock('../../open_parts', () => ({ registerOpenPart: () => {} }));

let page: AgentPage;
beforeEach(async () => {
  page = await openAgentPage();
});
afterEach(() => page.close());

/**
 * An entry holds the operation's name followed by its arguments, so index 1 is the first argument.
 * Detoured calls are recorded too.
 */
const started = (operation: string) => page.wire.calls.filter(([name]) => name === operation);

const HERE: AgentLocalResourceRef = { kind: 'local', deviceId: 'device', environmentId: 'bash' };
const THERE = { ...HERE, environmentId: 'zsh' };

/** Opens a session in which the agent seems able to work on this machine, in two shells. */
async function openWithLocalTargets() {
  const { detours } = page.wire;
  // Both 'ready' and a capability are needed: `resourceSelectable` turns down a local environment
  // that lacks either.
  const environments = [HERE, THERE].map((ref) => ({
    ...{ ref, label: ref.environmentId, availability: 'ready', unavailableCode: null },
    capabilities: ['command.exec'],
  }));
  detours
    .set('localAgent.listEnvironments', () => ({ ok: true, data: { environments } }))
    .set('localAgent.cancelPreparation', () => ({ ok: true, data: null }))
    .set('localAgent.prepareContext', async (_, { target }: { target: AgentLocalResourceRef }) => ({
      ok: true,
      data: { schemaVersion: 1, contextId: `context of ${target.environmentId}`, target },
    }));
  const session = await page.open();
  // The catalog has to be read before the choice, because `selectResources` drops references that
  // are neither on offer nor chosen already.
  await session.refreshLocalEnvironments();
  session.chooseResources([HERE, THERE]);
  return session;
}

test('a task on this machine whose answer is lost is only ever asked about again', async () => {
  const session = await openWithLocalTargets();
  // Without an answer, nobody knows whether the task has begun, so this failure gets a code of its
  // own.
  page.wire.detours.set('agent.start', () => ({ ok: false, error: 'lost', code: NO_ANSWER }));
  expect(await session.startTask('here')).toBe(false);
  expect(session.state.error?.code).toBe('LOCAL_AGENT_RESULT_UNKNOWN');
  expect(await session.startTask('something else')).toBe(false);
  // The same text with other targets isn't the same task, so it is refused as well. Choosing both
  // again, in the same order, makes the request match the first one.
  session.chooseResources([]);
  expect(await session.startTask('here')).toBe(false);
  expect(session.state.error?.code).toBe('LOCAL_AGENT_RESULT_UNKNOWN');
  session.chooseResources([HERE, THERE]);

  const data = page.storeRun('here');
  page.wire.detours.set('agent.start', () => ({ ok: true, data }));
  expect(await session.startTask('here')).toBe(true);
  // Of the four attempts, only the first and the last reached `agent.start`, and with equal
  // arguments. A differing request could begin a second task.
  const [first, ...others] = started('agent.start');
  expect(others).toEqual([first]);
  expect(first?.[1]).toMatchObject({
    localContexts: [
      { target: HERE, contextId: 'context of bash' },
      { target: THERE, contextId: 'context of zsh' },
    ],
  });
  // One preparation for each of the two environments: the repeated start takes the contexts that
  // it already has, or there would be four.
  expect(started('localAgent.prepareContext')).toHaveLength(2);
});

test('whoever turns away while this machine is made ready starts nothing there', async () => {
  const session = await openWithLocalTargets();
  let answer = () => {};
  page.wire.detours.set('localAgent.prepareContext', (_, { target }: { target: AgentLocalResourceRef }) => {
    const prepared = { ok: true, data: { schemaVersion: 1, contextId: '', target } } as const;
    // One shell is ready at once and the other stays pending, so the panel closes with the
    // preparation half done.
    return target.environmentId === 'bash'
      ? prepared
      : new Promise((resolve) => {
          answer = () => resolve(prepared);
        });
  });
  const starting = session.startTask('here');
  // Until the second request is out, `answer` is still the empty function, and calling it would
  // leave `starting` pending forever.
  await until(() => expect(started('localAgent.prepareContext')).toHaveLength(2));
  session.closePanel();
  answer();
  expect(await starting).toBe(false);
  const requests = started('localAgent.prepareContext').map(
    ([, request]) => (request as { requestId: string }).requestId,
  );
  // Both preparations are cancelled by their request ids, including the one that had already
  // succeeded.
  expect(started('localAgent.cancelPreparation').map(([, id]) => id)).toEqual(requests);
  expect([started('agent.start'), session.state.error]).toEqual([[], undefined]);
});

test('what is written for the next conversation stays there when the last one has begun', async () => {
  const session = await page.open();
  let answer = () => {};
  page.wire.detours.set(
    'agent.start',
    () =>
      new Promise((resolve) => {
        answer = () => resolve({ ok: true, data: page.storeRun('first') });
      }),
  );
  session.draft = 'first';
  const starting = session.startTask('first');
  await until(() => expect(started('agent.start')).toHaveLength(1));
  session.newConversation();
  session.draft = 'second';
  answer();
  // The start succeeded, but the person has moved on, so the late run neither becomes the active
  // conversation nor clears the newer draft.
  expect(await starting).toBe(false);
  expect([session.state.activeConversationId, session.draft]).toEqual(['', 'second']);
});

test('what can no longer be reached is no longer chosen, also when it went while no panel was open', async () => {
  const { id } = page.hosts.add({
    ...{ name: 'web', host: 'web', port: 22, auType: 0, user: 'me', pass: '', osType: 0, proxyType: 0 },
  });
  const session = await page.open();
  const web = { kind: 'terminal', connectionId: id } as const;
  // Three references go in and one stays: the FTP connection isn't on offer, and the repeated host
  // has the same key as the first.
  session.chooseResources([web, { kind: 'ftp', connectionId: 'unknown' }, web]);
  expect([session.state.requestedRefs, session.state.resourceSelectionSource]).toEqual([[web], 'manual']);
  page.hosts.delete(id);
  // With no panel in sight, this only marks the list as outdated. `viewResources` then reads it
  // and drops the deleted host from the choice.
  page.wire.tell('records', ['hosts']);
  const endView = session.viewResources();
  await until(() => expect(session.state.requestedRefs).toEqual([]));
  endView();
});

test('signing out while the account provider is being chosen leaves the one before in use', async () => {
  const session = await page.open();
  const account = useCloudAccountStore();
  // Signed out, the account's provider would be locked and the selection refused before any
  // activation.
  account.loginState = true;
  const own = session.activeProvider;
  const kelvo = session.state.configuredProviders.find(({ authMode }) => authMode === 'account_token');
  if (!own || !kelvo) throw new Error('A provider is missing.');
  // The account's provider borrows models here, since `selectProviderModel` refuses a model that
  // its provider doesn't offer.
  session.state.configuredProviders = [{ ...kelvo, models: own.models }, own];
  page.wire.detours.set('aiProvider.activate', async (carryOut, id: string) => {
    if (id !== kelvo.id) return carryOut();
    // The sign-out falls between the request and its answer, so the lock is noticed only after the
    // activation.
    account.loginState = false;
    return { ok: true, data: null };
  });
  expect(await session.selectProviderModel(kelvo.id, own.models[0]?.id ?? '')).toBe(false);
  // The previous provider is tried first and accepted, which ends the search. The watcher of
  // `loginState` keeps out while `providerSelectionPending` is set.
  expect(started('aiProvider.activate').map(([, id]) => id)).toEqual([kelvo.id, own.id]);
  expect(session.activeProvider?.id).toBe(own.id);
});

test('who signs out goes on with another provider than that of the account', async () => {
  const session = await page.open();
  const account = useCloudAccountStore();
  const own = session.activeProvider;
  const kelvo = session.state.configuredProviders.find(({ authMode }) => authMode === 'account_token');
  if (!own || !kelvo) throw new Error('A provider is missing.');
  account.loginState = true;
  page.wire.detours.set('aiProvider.syncAccountProviderModels', () => ({ ok: false, error: 'no line' }));
  // True despite the failing sync, because `refreshProvider` doesn't wait for it. The error
  // therefore has to be awaited separately.
  expect(await session.selectProvider(kelvo.id)).toBe(true);
  await until(() => expect(session.state.accountModelError).toBe('no line'));
  expect(await session.retryAccountProviderModels()).toBe(false);
  expect(started('aiProvider.syncAccountProviderModels').at(-1)).toEqual([expect.any(String), true]);
  // No selection is pending this time, so the watcher itself moves on to the other provider.
  account.loginState = false;
  await until(() => expect(session.activeProvider?.id).toBe(own.id));
});

test('the permission mode is what the settings say, and only a saved one is in force', async () => {
  const session = await page.open();
  // Array elements are evaluated from left to right: the mode is read before the change here, but
  // after it in the next check.
  expect([session.permissionMode, await session.selectPermissionMode('auto')]).toEqual(['confirm', true]);
  page.wire.detours.set('settings.setAgentPermissionMode', () => ({ ok: false, error: 'disk full' }));
  expect([await session.selectPermissionMode('full_access'), session.permissionMode]).toEqual([
    false,
    'auto',
  ]);
  expect(session.state.error).toEqual({ message: 'disk full' });
  expect((await page.open()).permissionMode).toBe('auto');
});

test('why something was refused is told in the words of whoever refused it, also in English', async () => {
  vi.stubGlobal('document', { documentElement: {} });
  vi.stubGlobal('localStorage', { setItem: () => {} });
  const session = await page.open();
  await setLocale('en-US');
  const refusal = { ok: false as const, error: 'It can only be denied', code: 'AGENT_INVALID_STATE' };
  page.wire.detours.set('agent.start', () => refusal);
  expect(await session.startTask('look')).toBe(false);
  expect(session.state.error).toEqual({ message: refusal.error, code: refusal.code });
  // The locale outlasts this test, so it is set back, while the stubs are still in place.
  await setLocale('zh-CN');
  vi.unstubAllGlobals();
});
