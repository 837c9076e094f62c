import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { requireHandle } from '../../common/common';
import { AiModelEntity, AiProviderEntity } from '../../entity/ai_provider';
import { AiProvider } from '../../services/ai';
import { insertRow, updateRow } from '../database/rows';

const ACCOUNT = 'builtin_provider_kvai';
const KEY = 'sk-0123456789abcdef';

let data: Handles;
beforeEach(() => {
  data = openHandles();
});
afterEach(() => data.close());

async function add(fields: object = {}): Promise<string> {
  const added = await AiProvider.add({ vendor: 'deepseek', apiKey: KEY, ...fields });
  if (!added.ok) throw new Error(added.error);
  return added.data.id;
}

const queued = () => data.queued().map(({ table, action, value }) => `${table} ${action} ${value.id}`);
const error = async (result: Promise<{ ok: boolean; error?: string }>) => (await result).error;

/** The ids of the current providers, and the number of all. */
async function current(): Promise<[string[], number]> {
  const listed = await AiProvider.list();
  const providers = listed.ok ? listed.data : [];
  return [providers.filter(({ enabled }) => enabled === 1).map(({ id }) => id), providers.length];
}

test('calls that come all at once leave one account provider, one current one, and all that were saved', async () => {
  const added = await Promise.all(Array.from({ length: 20 }, () => add({ enabled: 1 })));
  const [[only], count] = await current();
  expect(added).toContain(only);
  expect([new Set(added).size, count]).toEqual([20, 21]);
  await Promise.all(added.slice(0, 3).map((id) => AiProvider.activate(id)));
  expect((await current())[0]).toHaveLength(1);
});

test('the key is in no answer and stands in no file, and its ends show which one it is', async () => {
  const id = await add();
  await AiProvider.activate(id);
  updateRow(requireHandle('dataSource'), AiProviderEntity, id, { apiKeyPreview: '' });
  const answers = [
    await (AiProvider.get as (id: string, reveal: boolean) => unknown)(id, true),
    ...[await AiProvider.list(), await AiProvider.configuredList(), await AiProvider.update(id, {})],
  ];
  const text = JSON.stringify(answers);
  expect(text.match(/"apiKey":"[^"]+"/)).toBeNull();
  expect(text).toContain('sk-0****cdef');
  expect(text + readFileSync(join(data.userData, 'db/app.db'), 'latin1')).not.toContain(KEY);
});

test('one provider is current, and which one is told to no other device', async () => {
  const [one, two] = [await add(), await add({ enabled: 1 })];
  await AiProvider.activate(one);
  expect(queued()).toEqual([`ai_provider insert ${one}`, `ai_provider insert ${two}`]);
  expect(data.queued().map(({ value }) => 'enabled' in value)).toEqual([false, false]);
  expect(await AiProvider.deactivate(two)).toMatchObject({ data: { enabled: 0 } });
  expect((await current())[0]).toEqual([one]);
  // Nobody is signed in, and the account's provider is current all the same.
  expect(await AiProvider.activate(ACCOUNT)).toMatchObject({ data: { enabled: 1, models: [] } });
  expect((await current())[0]).toEqual([ACCOUNT]);
  await AiProvider.deactivate(ACCOUNT);
  expect([(await current())[0], queued().length]).toEqual([[], 2]);
  expect(await error(AiProvider.activate('none'))).toBe('此 AI 设置已不存在');

  const missing = (fields: object) => {
    insertRow(requireHandle('dataSource'), AiProviderEntity, { id: 'bare', ...fields });
    return error(AiProvider.activate('bare')).finally(() => AiProvider.delete('bare'));
  };
  expect(await missing({ baseUrl: 'https://x' })).toBe('当前服务商未配置 API Key，请先完成配置后再启用。');
  expect(await missing({ fullUrl: 1 })).toBe(
    '当前服务商缺少必填配置：API Key、接口地址，请先完成配置后再启用。',
  );
});

test('the account’s own provider is nobody’s to change, and the others go with their models', async () => {
  const id = await add();
  const picked = await AiProvider.modelSelect(id, [
    { model: 'deepseek-flash' },
    { model: 'deepseek-v4-pro' },
  ]);
  const models = picked.ok ? picked.data.map((model) => model.id) : [];
  const before = queued().length;
  expect(await error(AiProvider.delete(id))).toBeUndefined();
  expect(queued().slice(before - 4)).toEqual([
    ...models.map((model) => `ai_model delete ${model}`),
    `ai_provider delete ${id}`,
  ]);
  expect(requireHandle('dataSource').select().from(AiModelEntity).all()).toEqual([]);
  expect([
    await error(AiProvider.delete(id)),
    await error(AiProvider.delete(ACCOUNT)),
    await error(AiProvider.update(ACCOUNT, { name: 'x' })),
    await error(AiProvider.modelSetDefault(ACCOUNT, 'x')),
  ]).toEqual([
    '服务商不存在',
    'Kelvo AI为系统服务商，无法删除。',
    'Kelvo AI为系统服务商，无法修改。',
    'Kelvo AI为系统服务商，无法修改默认模型。',
  ]);
});

test('providers of earlier versions take the form of this one, once', async () => {
  const database = requireHandle('dataSource');
  const builtin = { builtin: 1, deletable: 0, apiKey: KEY };
  const rows: (typeof AiProviderEntity.$inferInsert)[] = [
    { id: 'builtin_provider_deepseek', vendor: 'deepseek', ...builtin, enabled: 1, sort: 5, remark: 'mine' },
    {
      id: 'builtin_provider_alibaba',
      vendor: 'alibaba',
      ...builtin,
      endpointOptionId: 'token_plan',
      sort: 6,
    },
    {
      ...{ id: 'builtin_provider_openai', vendor: 'openai', ...builtin, sort: 7 },
      ...{ endpointSource: 'custom', baseUrl: 'https://gateway.example', defaultModelId: 'to come' },
    },
    { id: 'builtin_provider_google', vendor: 'google', ...builtin, apiKey: '' },
    { id: 'builtin_provider_gone', vendor: 'gone', ...builtin },
    { id: 'second', vendor: 'kvai', sort: 1 },
    { id: 'relay', vendor: 'openai', source: 'relay', kind: 'custom', enabled: 1, sort: 3 },
  ];
  for (const row of rows) insertRow(database, AiProviderEntity, row);
  insertRow(database, AiModelEntity, {
    id: 'off',
    providerId: 'builtin_provider_deepseek',
    enabled: 0,
    sort: 1,
  });
  insertRow(database, AiModelEntity, { id: 'on', providerId: 'builtin_provider_deepseek', sort: 2 });
  expect(await AiProvider.list()).toMatchObject({
    data: [
      { id: ACCOUNT, kind: 'kv_account', enabled: 0 },
      { id: 'relay', modelMode: 'remote_select', enabled: 1 },
      {
        ...{ id: 'builtin_provider_deepseek', name: 'DeepSeek', builtin: 0, enabled: 0, remark: 'mine' },
        ...{ baseUrl: 'https://api.deepseek.com', defaultModelId: 'on', apiKeyPreview: 'sk-0****cdef' },
      },
      { id: 'builtin_provider_alibaba', baseUrl: expect.stringContaining('token-plan') },
      { id: 'builtin_provider_openai', baseUrl: 'https://gateway.example', defaultModelId: 'to come' },
    ],
  });
  const changes = () => database.$client.prepare('SELECT total_changes()').pluck().get();
  const before = changes();
  await AiProvider.list();
  expect([changes(), queued()]).toEqual([before, []]);
});
