/*
 * Checks the handling of a provider's models through the service, from the call down to the saved
 * rows and the queued changes. Each test starts with fresh handles and one Moonshot provider,
 * whose id the helpers read from a shared variable at the time of the call. The tests compare
 * three things: the rows with their places, the provider's default model, and what was queued and
 * in which order. One step calls updateModel directly with its restore flag, to reach a state that
 * the service refuses to make.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { AiProvider } from '../../services/ai';
import type { AiModelPick, AiModelRecord } from '../../types/ai_provider';
import { updateModel } from './models';

/**
 * Shared by the helpers and set anew before each test. A test may point provider at another one,
 * and the helpers follow from then on.
 */
let data: Handles;
let provider: string;

beforeEach(async () => {
  data = openHandles();
  provider = await add({ vendor: 'moonshot' });
});
// The clock is put back here and not at the end of the test that fakes it, so a failed expectation
// can't leave a false date to the tests after it.
afterEach(() => {
  vi.useRealTimers();
  data.close();
});

/**
 * The fields come after the key, so a test can replace it. A refusal is thrown, which shows a
 * failed setup by its own message and not by a puzzling result later.
 */
async function add(fields: object): Promise<string> {
  const added = await AiProvider.add({ apiKey: 'key', ...fields });
  if (!added.ok) throw new Error(added.error);
  return added.data.id;
}

/**
 * Called without models, it sends an empty list, which switches everything off.
 */
async function pick(...models: AiModelPick[]): Promise<AiModelRecord[]> {
  const picked = await AiProvider.modelSelect(provider, models);
  if (!picked.ok) throw new Error(picked.error);
  return picked.data;
}

/**
 * The result is undefined when the call succeeded, so toBeUndefined() below means that the change
 * was accepted.
 */
const error = async (result: Promise<{ ok: boolean; error?: string }>) => (await result).error;
/**
 * An empty text means that no default is set, while undefined means that the provider couldn't be
 * read.
 */
const defaultModel = async () => {
  const view = await AiProvider.get(provider);
  return view.ok ? view.data.defaultModelId : undefined;
};
/** All models of the provider as "name on-or-off place". */
const models = async () => {
  const list = await AiProvider.modelList(provider);
  return list.ok ? list.data.map(({ model, enabled, sort }) => `${model} ${enabled} ${sort}`) : [];
};

// Covers picking as a whole: cleaning up the list, keeping what is no longer picked, and moving
// the default.
test('what is picked is on, the rest is kept, and the default stays usable', async () => {
  // Four picks leave two models. The ids are trimmed, so the first and the third are the same
  // model: it keeps the first place but takes the later name. The blank one is dropped.
  const [first, second] = await pick(
    { model: ' kimi-k3 ', name: 'first' },
    { model: 'own', capabilitySource: 'remote_unverified' },
    { model: 'kimi-k3', name: 'later' },
    { model: ' ' },
  );
  // The limits and efforts of kimi-k3 come from the catalogue, as the pick names none. Nothing is
  // known of "own", so it gets 0 for its window and the one effort "medium".
  expect([first, second]).toMatchObject([
    {
      name: 'later',
      contextWindow: 1_000_000,
      reasoningEfforts: '["low","high","max"]',
      capabilitySource: 'manual',
    },
    {
      name: 'own',
      contextWindow: 0,
      supportTools: 1,
      reasoningEfforts: '["medium"]',
      capabilitySource: 'remote_unverified',
    },
  ]);
  expect(await defaultModel()).toBe(first?.id);
  // Now kimi-k3 goes off but keeps place 1, and the new model gets place 3. The default moves to
  // "own", which has the lower place of the two that are on, although it was picked second.
  await pick({ model: 'kimi-k2.6' }, { model: 'own' });
  expect(await models()).toEqual(['kimi-k3 0 1', 'own 1 2', 'kimi-k2.6 1 3']);
  expect(await defaultModel()).toBe(second?.id);
  // The order is part of the check: first what is switched off, then the picks in their order, and
  // the provider last, when its new default is settled.
  expect(data.queued().slice(-4)).toMatchObject([
    { action: 'update', value: { model: 'kimi-k3', enabled: 0 } },
    { action: 'insert', value: { model: 'kimi-k2.6' } },
    { action: 'update', value: { model: 'own' } },
    { table: 'ai_provider', value: { defaultModelId: second?.id } },
  ]);
  await pick();
  expect([await models(), await defaultModel()]).toEqual([['kimi-k3 0 1', 'own 0 2', 'kimi-k2.6 0 3'], '']);
});

test('single models are added, changed and deleted, and a default has to be of use', async () => {
  const [first, second] = await pick({ model: 'kimi-k3' }, { model: 'kimi-k2.6' });
  const [one, two] = [first?.id ?? '', second?.id ?? ''];
  // The second model becomes the default and is then deleted, so the first has to take over.
  expect(await error(AiProvider.modelSetDefault(provider, two))).toBeUndefined();
  expect(await error(AiProvider.modelDelete(provider, two))).toBeUndefined();
  expect(await defaultModel()).toBe(one);
  // The catalogue doesn't know this model, so the given window and temperature are kept. It is
  // added switched off, which the first refusal below needs.
  const added = await AiProvider.modelAdd(provider, {
    name: 'Own',
    model: 'own',
    contextWindow: 5,
    defaultTemperature: 0.7,
    enabled: 0,
  });
  const own = added.ok ? added.data.id : '';
  expect(added).toMatchObject({
    data: {
      contextWindow: 5,
      defaultTemperature: 0.7,
      vendor: 'moonshot',
      capabilitySource: 'manual_unverified',
    },
  });
  // The second provider shows that a model can't be reached through a provider it doesn't belong
  // to. That and an id which doesn't exist give the same message, hence the three equal texts. The
  // last two calls leave out the name and then the model id.
  const other = await add({ vendor: 'openai' });
  expect([
    await error(AiProvider.modelSetDefault(provider, own)),
    await error(AiProvider.modelSetDefault(other, one)),
    await error(AiProvider.modelUpdate(other, one, { name: 'x', model: 'x' })),
    await error(AiProvider.modelDelete(provider, 'none')),
    await error(AiProvider.modelAdd('none', { name: 'x', model: 'x' })),
    await error(AiProvider.modelAdd(provider, { model: 'x' })),
    await error(AiProvider.modelUpdate(provider, own, { name: 'x' })),
  ]).toEqual([
    '默认模型必须处于启用状态',
    ...Array(3).fill('当前服务商下不存在该模型'),
    '此 AI 设置已不存在',
    '模型名称不能为空',
    '请输入模型 ID',
  ]);
  // The other model left, "own", is off as well, so no default can be found and it becomes empty.
  expect(await AiProvider.modelUpdate(provider, one, { name: 'x', model: 'x', enabled: 0 })).toMatchObject({
    ok: true,
  });
  expect(await defaultModel()).toBe('');
});

test('a model that its vendor has switched off can only be switched off here', async () => {
  // The date lies after the day on which kimi-k2.5 went off. Only Date is faked, so real timers
  // still run for whatever waits on them.
  vi.useFakeTimers({ now: new Date('2026-10-12'), toFake: ['Date'] });
  const [kept] = await pick({ model: 'kimi-k3' });
  const gone = expect.stringContaining('kimi-k2.5 已于 2026-08-31 在官方 API 下线');
  const retired = { name: 'K2.5', model: 'kimi-k2.5' };
  const id = kept?.id ?? '';
  // The length of the queue is noted to show that refused calls queue nothing.
  const before = data.queued().length;
  // One retired model refuses the whole pick: kimi-k2.6 isn't added, and kimi-k3 stays on, as the
  // check of the rows below shows.
  expect(await AiProvider.modelSelect(provider, [{ model: 'kimi-k2.6' }, retired])).toMatchObject({
    error: gone,
  });
  expect(await AiProvider.modelAdd(provider, retired)).toMatchObject({ error: gone });
  expect(await AiProvider.modelUpdate(provider, id, retired)).toMatchObject({ error: gone });
  expect([await models(), data.queued().length]).toEqual([['kimi-k3 1 1'], before]);
  // Restoring skips the refusal and the queue. This gives a retired model that is already switched
  // on, as the next two calls need it.
  updateModel(id, { ...retired, enabled: 1 }, true);
  expect([await models(), data.queued().length]).toEqual([['kimi-k2.5 1 1'], before]);
  expect(await AiProvider.modelSetDefault(provider, id)).toMatchObject({ error: gone });
  expect(await AiProvider.modelUpdate(provider, id, { ...retired, enabled: 0 })).toMatchObject({ ok: true });
  // The same model can be picked under another base address, since its end at the vendor's own API
  // says nothing about a gateway.
  provider = await add({ vendor: 'moonshot', baseUrl: 'https://gateway.example' });
  expect(await pick(retired)).toMatchObject([{ enabled: 1 }]);
});
