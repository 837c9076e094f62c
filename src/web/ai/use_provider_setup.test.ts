import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useProviderSetup } from './use_provider_setup';

const ok = (data: unknown) => ({ ok: true, data });
const REFUSED = { ok: false, error: 'no' };
const aiProvider = {
  add: vi.fn(),
  modelSelect: vi.fn(),
  modelSetDefault: vi.fn(),
  activate: vi.fn(),
  configuredList: vi.fn(),
};
const models = [
  { model: 'quick', name: 'Quick' },
  { model: 'deep', name: 'Deep' },
] as never;

/** What comes of it, however long it is shown. */
async function outcome<T>(step: Promise<T>): Promise<T> {
  await vi.runAllTimersAsync();
  return step;
}

beforeEach(() => {
  vi.useFakeTimers();
  setActivePinia(createPinia());
  // Stores listen for changes of what they show.
  const records_callbacks = { on: vi.fn() };
  vi.stubGlobal('window', Object.assign(new EventTarget(), { aiProvider, records_callbacks }));
  for (const call of Object.values(aiProvider)) call.mockReset().mockResolvedValue(ok([]));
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
    aiProvider[call].mockResolvedValueOnce(REFUSED);
    expect(await outcome(setup.start({ id: undefined, fields: {}, models, model: 'deep' }))).toBe(false);
    expect(setup.failedStep.value).toBe('finish');
    expect(setup.reason.value).toBe(`setting.aiAgent.messages.${text}`);

    expect(await outcome(setup.finish())).toBe(true);
    expect(setup.failedStep.value).toBeUndefined();
    expect(aiProvider.add).toHaveBeenCalledTimes(1);
    expect(aiProvider.modelSetDefault).toHaveBeenLastCalledWith('7', '2');
    expect(aiProvider.activate).toHaveBeenCalledWith('7');
  },
);
