import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { buildSettings } from '../../common/build_settings';
import { AiProvider } from '../../services/ai';
import type { AiProviderFields, AiProviderView } from '../../types/ai_provider';
import { addProxy } from '../proxy/saved_proxies';

const { aiVendors: hosts } = buildSettings;
const gateway = 'https://gateway.example';

let data: Handles;
beforeEach(() => {
  data = openHandles();
});
afterEach(() => data.close());

/** Sends forms one after the other. Gives the provider, or why the last form is refused. */
async function save(...forms: AiProviderFields[]): Promise<AiProviderView | string> {
  let id = '';
  let answer: Awaited<ReturnType<typeof AiProvider.add>> | undefined;
  for (const form of forms) {
    answer = await (id ? AiProvider.update(id, form) : AiProvider.add({ apiKey: 'key', ...form }));
    if (answer.ok) id = answer.data.id;
  }
  return answer?.ok ? answer.data : (answer?.error ?? '');
}

test('addresses are the vendor’s until somebody enters one, and again when somebody asks', async () => {
  const custom = { endpointSource: 'custom', endpointOptionId: '' } as const;
  const preset = { endpointSource: 'preset' } as const;
  const own = { vendor: 'openai', baseUrl: `${gateway}/v1` };
  const cases: [forms: AiProviderFields[], saved: object][] = [
    [[{ vendor: 'deepseek' }], { baseUrl: hosts.deepseek, modelsUrl: `${hosts.deepseek}/models`, ...preset }],
    [
      [{ vendor: 'zhipu' }],
      { fullUrl: 1, chatCompletionsUrl: `${hosts.zhipu}/api/paas/v4/chat/completions`, ...preset },
    ],
    [
      [{ ...own, modelsUrl: `${gateway}/v1/models`, ...preset }],
      { baseUrl: `${gateway}/v1`, modelsUrl: `${gateway}/v1/models`, ...custom },
    ],
    [
      [{ vendor: 'zhipu', baseUrl: '', chatCompletionsUrl: `${gateway}/chat/completions`, ...preset }],
      { fullUrl: 1, baseUrl: '', modelsUrl: `${gateway}/models`, ...custom },
    ],
    [
      [
        { vendor: 'alibaba', endpointOptionId: 'pay_as_you_go' },
        { endpointOptionId: 'token_plan', ...preset },
      ],
      { baseUrl: hosts.alibabaTokenPlan, modelsUrl: `${hosts.alibabaTokenPlan}/models`, ...preset },
    ],
    [[own, preset], { baseUrl: hosts.openai, modelsUrl: `${hosts.openai}/v1/models`, ...preset }],
    [[own, { endpointOptionId: '' }], { baseUrl: `${gateway}/v1`, ...custom }],
    [
      [own, { baseUrl: 'https://other.example' }],
      { modelsUrl: 'https://other.example/v1/models', ...custom },
    ],
    [
      [{ ...own, source: 'relay', relayTemplateId: 'manual-relay', name: 'mine', supportedModels: 'a, b' }],
      { kind: 'custom', modelMode: 'remote_select', supportedModels: '["a","b"]', ...custom },
    ],
  ];
  for (const [forms, saved] of cases) expect(await save(...forms)).toMatchObject(saved);
});

test('the first thing that is wrong is named', async () => {
  const relay = { vendor: 'openai', source: 'relay' } as const;
  const web = 'API 地址必须有效，并以 http:// 或 https:// 开头';
  const cases: [form: object, refusal: string][] = [
    [{ vendor: 'kvai' }, '该服务商为系统服务商，无法通过常规配置创建或修改。'],
    [{ vendor: 'x' }, '服务商类型错误'],
    [{ source: 'x' }, '供应商来源错误'],
    [relay, '中转服务模板不能为空'],
    [{ ...relay, relayTemplateId: 'x' }, '中转服务模板不存在'],
    [{ ...relay, relayTemplateId: 'manual-relay' }, '服务名称不能为空'],
    [{ adapter: 'x' }, '适配器类型错误'],
    [{ endpointMode: 'x' }, '地址模式错误'],
    [{ endpointSource: '' }, '接口地址来源错误'],
    [{ modelsUrl: `${gateway}/models` }, '模型列表地址必须是与 API 地址同源的有效 HTTP(S) 地址'],
    [{ baseUrl: ' ' }, '请填写 API 地址'],
    [{ baseUrl: 'ftp://x' }, web],
    [{ baseUrl: 'gateway' }, web],
    [{ extraHeaders: '{' }, 'extraHeaders必须是有效的 JSON'],
    [{ icon: 'x'.repeat(262_145) }, '服务商图标不能超过 256 KB'],
    [{ icon: 'data:image/svg+xml;base64,AAAA' }, '服务商图标预设或图片格式无效'],
    [{ proxyType: 2 }, '请选择正确的代理类型'],
    [{ proxyType: 1 }, '请选择代理'],
    [{ proxyType: 1, proxyId: 'none' }, '此代理已不存在'],
    [{ proxyType: 1, proxyId: 'odd' }, '代理协议错误'],
    [{ apiKey: ' ' }, '请填写 API Key，否则无法保存服务商'],
  ];
  addProxy({ name: 'odd', host: 'proxy', port: 1, protocol: 9, user: '', pass: '' }, 'odd');
  for (const [form, refusal] of cases) expect(await save({ vendor: 'deepseek', ...form })).toBe(refusal);
  expect(await AiProvider.list()).toMatchObject({ data: [{ vendor: 'kvai' }] });
});

test('what a form leaves out stays, and a default model is set in its own way only', async () => {
  const icon = 'data:image/webp;base64,AAAA';
  const first = { vendor: 'deepseek', name: ' Mine ', icon, organization: 'org', apiKey: 'sk-0123456789' };
  const saved = { name: 'Mine', icon, organization: 'org', apiKeyPreview: 'sk-0****6789', apiKey: '' };
  expect(await save(first, { apiKey: '', defaultModelId: 'x' })).toMatchObject({
    ...saved,
    defaultModelId: '',
  });
  expect(await save(first, { icon: '' })).toMatchObject({ ...saved, icon: '' });
});

test('another vendor gets nothing of the one before', async () => {
  const change: AiProviderFields = {
    ...{
      vendor: 'anthropic',
      adapter: 'anthropic_messages',
      protocol: 'anthropic',
      endpointMode: 'append_v1',
    },
    ...{ baseUrl: hosts.anthropic, modelsUrl: `${hosts.anthropic}/v1/models`, apiKey: 'sk-ant-0123456789' },
  };
  const cases: [form: AiProviderFields, refusal: string][] = [
    [{ ...change, apiKey: '' }, '更换接口厂商后必须重新填写 API Key'],
    [{ vendor: 'anthropic', apiKey: 'x' }, '更换接口厂商时必须提交完整的接口协议和地址配置'],
    [{ ...change, protocol: 'google' }, '接口协议与接口适配器不一致'],
  ];
  for (const [form, refusal] of cases) expect(await save({ vendor: 'deepseek' }, form)).toBe(refusal);

  const old = await save({ vendor: 'deepseek' });
  if (typeof old === 'string') throw new Error(old);
  await AiProvider.modelSelect(old.id, [{ model: 'deepseek-flash' }]);
  expect(await AiProvider.update(old.id, change)).toMatchObject({
    data: { ...change, apiKey: '', apiKeyPreview: 'sk-a****6789', defaultModelId: '' },
  });
  expect(await AiProvider.modelList(old.id)).toMatchObject({ data: [{ vendor: 'anthropic', enabled: 0 }] });
  expect(
    data
      .queued()
      .map(({ table, action }) => `${table} ${action}`)
      .slice(-2),
  ).toEqual(['ai_model update', 'ai_provider update']);
});
