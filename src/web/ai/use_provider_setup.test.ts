/*
 * Runs `useProviderSetup` with the real session store against a faked `window.aiProvider`, under
 * fake timers. Before each test the mocks get answers with which a set-up succeeds, and a test
 * then replaces single answers to make one step fail. The tests follow a set-up from the key check
 * through saving to finishing, and look at the returned flags and at which calls were made.
 * Reasons are compared as text keys.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useProviderSetup } from './use_provider_setup';

const ok = (data: unknown) => ({ ok: true, data });
const REFUSED = { ok: false, error: 'no' };
const aiProvider = {
  get: vi.fn(),
  modelDiscover: vi.fn(),
  add: vi.fn(),
  update: vi.fn(),
  modelSelect: vi.fn(),
  modelSetDefault: vi.fn(),
  activate: vi.fn(),
  configuredList: vi.fn(),
};
const models = [
  { model: 'quick', name: 'Quick' },
  { model: 'deep', name: 'Deep' },
] as never;

/** The result of a step, without waiting for the time that it stays on screen. */
async function outcome<T>(step: Promise<T>): Promise<T> {
  // The caller has already started the step. Its waits of 350 and 1400 ms use faked timers, so
  // without this the promise would never settle.
  await vi.runAllTimersAsync();
  return step;
}

beforeEach(() => {
  vi.useFakeTimers();
  setActivePinia(createPinia());
  // The stores listen for changes of the records that they show.
  const records_callbacks = { on: vi.fn() };
  // `useProviderSetup` reads `window.aiProvider` when it is called, so this has to come before.
  vi.stubGlobal('window', Object.assign(new EventTarget(), { aiProvider, records_callbacks }));
  // The mocks are shared by all tests. The reset drops call counts and unused one-time answers;
  // the lines below replace the empty list where the set-up reads more from the answer.
  for (const call of Object.values(aiProvider)) call.mockReset().mockResolvedValue(ok([]));
  aiProvider.modelDiscover.mockResolvedValue(ok({ fetched: true, models: [] }));
  aiProvider.add.mockResolvedValue(ok({ id: '7' }));
  aiProvider.modelSelect.mockResolvedValue(
    ok([
      { id: '1', model: 'quick' },
      { id: '2', model: 'deep' },
    ]),
  );
});

afterEach(() => vi.useRealTimers());

test.each([
  ['modelSelect', 'providerSetupModelsFailed'],
  ['modelSetDefault', 'providerSetupModelsFailed'],
  ['activate', 'providerSetupEnableFailed'],
  ['configuredList', 'providerSetupEnableFailed'],
] as const)(
  'a provider whose set-up fails at %s is saved once, and set up by another try',
  async (call, text) => {
    const setup = useProviderSetup();
    // Only the first call is refused. The next try gets the usual answer again.
    aiProvider[call].mockResolvedValueOnce(REFUSED);
    expect(await outcome(setup.start({ fields: {}, models, model: 'deep' }))).toBe(false);
    expect(setup.failedStep.value).toBe('finish');
    expect(setup.reason.value).toBe(`setting.aiAgent.messages.${text}`);

    // `finish` alone is repeated. It still knows the id 7 from the first try, so `add` stays at
    // one call.
    expect(await outcome(setup.finish())).toBe(true);
    expect(setup.failedStep.value).toBeUndefined();
    expect(aiProvider.add).toHaveBeenCalledTimes(1);
    // The default is set by the id that `modelSelect` gave: 'deep' has the id 2.
    expect(aiProvider.modelSetDefault).toHaveBeenLastCalledWith('7', '2');
    expect(aiProvider.activate).toHaveBeenCalledWith('7');
  },
);

test('a refused key is not saved unless the person wants it, nor is one whose answer nobody waits for', async () => {
  const setup = useProviderSetup();
  const wanted = { fields: {}, models, model: 'deep' };
  aiProvider.modelDiscover.mockResolvedValueOnce(ok({ fetched: false, refusal: 'key', said: 'No such key' }));
  expect(await outcome(setup.start(wanted))).toBe(false);
  expect(setup.reason.value).toBe('setting.aiAgent.refusals.key\nNo such key');

  let answer = (_: unknown) => {};
  aiProvider.modelDiscover.mockReturnValueOnce(
    new Promise((done) => {
      answer = done;
    }),
  );
  const late = setup.start({ ...wanted });
  // This clears the wanted provider, so even the successful answer below makes `run` give false,
  // and `start` never gets to saving.
  setup.stop();
  answer(ok({ fetched: true, models: [] }));
  expect(await outcome(late)).toBe(false);
  expect(aiProvider.add).not.toHaveBeenCalled();

  aiProvider.modelDiscover.mockResolvedValueOnce(ok({ fetched: false, refusal: 'unreachable' }));
  await outcome(setup.start(wanted));
  // `saveAnyway` skips the key check and saves what the last `start` was given.
  expect(await outcome(setup.saveAnyway())).toBe(true);
  expect(aiProvider.add).toHaveBeenCalledOnce();
});

test('a new address never gets the key that another device has entered meanwhile', async () => {
  const view = { id: '7', baseUrl: 'https://old', apiKey: '', apiKeyPreview: 'sk-1****' };
  const saved = { ...view, models } as never;
  aiProvider.get.mockResolvedValue(ok({ ...view, apiKeyPreview: 'sk-2****' }));
  const setup = useProviderSetup();
  const fields = { baseUrl: 'https://new', apiKey: '' };
  const wanted = { saved, fields, models, model: 'deep' };
  // The order matters: `saveAnyway` needs the provider that `start` has kept. The first fails
  // before asking for models, the second before updating.
  for (const step of [() => setup.start(wanted), setup.saveAnyway]) {
    expect(await outcome(step())).toBe(false);
    expect(setup.reason.value).toBe('setting.aiAgent.messages.providerChangedElsewhere');
  }
  for (const call of [aiProvider.modelDiscover, aiProvider.update]) expect(call).not.toHaveBeenCalled();
});
