/*
 * Checks which saved model `AgentLLMClientFactory` chooses, with which settings, and which error
 * comes first when several things are wrong. Each test opens handles of its own, which the factory
 * looks up at every `create`, so rows changed between two calls count at once. Only the first test
 * asks a model, through a scripted service.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { ModelService } from '../../../../test/peers/model_service';
import { requireHandle } from '../../../common/common';
import { AiModelEntity, AiProviderEntity } from '../../../entity/ai_provider';
import { listModels, selectModels } from '../../ai/models';
import { addProvider } from '../../ai/providers';
import { updateRow } from '../../database/rows';
import { AgentLLMClientFactory } from './model_choice';

let data: Handles;
const factory = new AgentLLMClientFactory();
beforeEach(() => {
  data = openHandles();
});
afterEach(() => {
  // Stands here so that the clock is real again even when the last test fails halfway.
  vi.useRealTimers();
  data.close();
});

const add = (fields: object = {}) =>
  addProvider({ vendor: 'anthropic', apiKey: 'key', enabled: 1, ...fields }).id;
const change = (id: string, fields: object) =>
  updateRow(requireHandle('dataSource'), AiModelEntity, id, fields);

test('a saved provider answers, in the protocol of its vendor and within what its model can do', async () => {
  const service = new ModelService();
  const baseUrl = `http://127.0.0.1:${await service.listen()}`;
  const id = add({ name: 'Scripted', source: 'relay', relayTemplateId: 'manual-relay', baseUrl });
  selectModels(id, [{ model: 'claude-opus-4-5' }]);
  service.script.push({ text: '好的' });
  // The rest is compared as a whole, so a new field of the selection has to be added below.
  const { client, close, ...settings } = factory.create();
  expect(settings).toEqual({
    ...{ systemPrompt: '', temperature: 0.7, topP: 1, maxOutputTokens: 0, reasoningEffort: 'medium' },
    ...{ model: 'claude-opus-4-5', modelId: listModels(id)[0]?.id, contextWindow: 200_000 },
  });
  const request = { ...settings, messages: [{ role: 'user', content: 'Hello' }] } as const;
  expect(await client.complete({ ...request, messages: [...request.messages] })).toMatchObject({
    content: '好的',
  });
  // The run itself sets no limit, as `maxOutputTokens` is 0. The 64,000 are the model's own limit,
  // which the client got when it was created.
  expect(service.questions[0]).toMatchObject({
    headers: { 'x-api-key': 'key' },
    body: { max_tokens: 64_000 },
  });
  await close();
  service.close();
});

test('the model is the one that was named, or the default, or the first that can work', () => {
  const id = add();
  selectModels(
    id,
    ['claude-opus-5', 'claude-sonnet-5', 'own'].map((model) => ({ model })),
  );
  const [first = '', second = '', own = ''] = listModels(id).map((model) => model.id);
  const chosen = (modelId?: string) => factory.create(modelId).modelId;
  expect([chosen(), chosen(second)]).toEqual([first, second]);
  // Without a template for this model, the efforts of its record count, and `max` is the only one
  // to choose.
  change(own, { reasoningEfforts: '["max"]', contextWindow: 9000 });
  expect(factory.create(own)).toMatchObject({ reasoningEffort: 'max', contextWindow: 9000 });
  change(first, { enabled: 0 });
  change(second, { supportTools: 0 });
  // Without a name, the disabled first and the second without tools are passed over. By its name
  // the second is still taken, since `chooseModel` then looks only at `enabled` and the provider.
  expect([chosen(), chosen(second)]).toEqual([own, second]);
  expect(() => chosen(first)).toThrow('没有可供 Agent 使用的模型，请在 AI 设置中选择');
  // With `goesOn`, the choice starts again as if no model was named. The default is disabled too,
  // so the first usable one is left.
  expect(factory.create(first, true).modelId).toBe(own);
  change(own, { enabled: 0 });
  expect(() => chosen()).toThrow('没有可供 Agent 使用的模型，请在 AI 设置中选择');
});

test('what is missing is said in this order', () => {
  expect(() => factory.create()).toThrow('没有启用的 AI 服务商，请在 AI 设置中配置');
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-11-29') });
  const id = add();
  selectModels(id, [{ model: 'claude-sonnet-4-5' }]);
  const provider = (fields: object) => updateRow(requireHandle('dataSource'), AiProviderEntity, id, fields);
  // Key and proxy are now both wrong, so each message below shows which check comes first. The
  // proxy precedes the key because `create` makes the connection before it reads the credential.
  provider({ apiKey: '', proxyType: 1, proxyId: 'gone' });
  vi.setSystemTime(new Date('2026-11-30'));
  expect(() => factory.create()).toThrow(/^模型 claude-sonnet-4-5 已于 2026-11-30 在官方 API 下线/);
  vi.setSystemTime(new Date('2026-11-29'));
  expect(() => factory.create()).toThrow('此代理已不存在');
  provider({ proxyType: 0 });
  expect(() => factory.create()).toThrow('AI 服务商的 API Key 无法使用，请在 AI 设置中重新填写');
  // The key is still empty, but the vendor is checked before any model or credential.
  provider({ vendor: 'unknown', name: '我的服务' });
  expect(() => factory.create()).toThrow('Agent 不支持 AI 服务商 我的服务，请换一个');
});
