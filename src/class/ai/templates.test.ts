/*
 * Pins down, by tables of examples, how addresses, model names, provider rows and thinking levels
 * are interpreted. The functions under test work from their arguments and the built-in catalogues,
 * so no installation or database is set up. A new vendor or model in the catalogues usually means
 * changing the expected counts or lists here as well.
 */
import { expect, test } from 'vitest';
import type { AiProviderRow } from '../../types/ai_provider';
import { resolveProviderCapabilities } from './capabilities';
import { resolveAiEndpoint } from './endpoints';
import { selectReasoningEffort } from './lists';
import { AI_COMPATIBLE_MODEL_TEMPLATES, AI_MODEL_TEMPLATES } from './model_catalogue';
import { getModelRetirementMessage } from './retirement';
import { findModelTemplate, getAgentAdapterForProvider, getVendorTemplate } from './templates';
import { AI_VENDORS } from './vendor_catalogue';

test('every address that people paste leads to the endpoint', () => {
  // A last part such as `/v4` or `/V1Beta` counts as a version and is kept, while `/version` and
  // `/api` get `/v1` added. An endpoint that was pasted whole is exchanged for the wanted kind, in
  // upper or lower case, and a query or fragment stays at the end.
  const cases: [address: string, kind: Parameters<typeof resolveAiEndpoint>[1], endpoint: string][] = [
    ['', 'chat', '/v1/chat/completions'],
    ['/', 'responses', '/v1/responses'],
    ['/codex/v1///', 'chat', '/codex/v1/chat/completions'],
    ['/api/paas/v4', 'chat', '/api/paas/v4/chat/completions'],
    ['/V1Beta', 'chat', '/V1Beta/chat/completions'],
    ['/v1beta/openai', 'chat', '/v1beta/openai/chat/completions'],
    ['/V1/Chat/Completions', 'models', '/V1/models'],
    ['/v1/models?channel=codex', 'messages', '/v1/messages?channel=codex'],
    ['/v1?channel=codex', 'chat', '/v1/chat/completions?channel=codex'],
    ['#frag', 'models', '/v1/models#frag'],
    ['/version', 'chat', '/version/v1/chat/completions'],
    ['/api', 'chat', '/api/v1/chat/completions'],
  ];
  for (const [address, kind, endpoint] of cases) {
    // The spaces around the address check that it is trimmed.
    expect(resolveAiEndpoint(` https://x${address} `, kind)).toBe(`https://x${endpoint}`);
  }
  // A blank or missing address gives an empty text, not an error and not a bare path.
  expect([resolveAiEndpoint(' ', 'chat'), resolveAiEndpoint(undefined, 'models')]).toEqual(['', '']);
});

test('the catalogues hold every model once, and none by the date of a snapshot', () => {
  const ids = [...AI_MODEL_TEMPLATES, ...AI_COMPATIBLE_MODEL_TEMPLATES].map(
    ({ vendor, model }) => `${vendor} ${model}`,
  );
  // The 76 counts distinct pairs of vendor and model over both catalogues, so a model entered
  // twice isn't counted again.
  expect([AI_MODEL_TEMPLATES.length, new Set(ids).size]).toEqual([66, 76]);
  // Matches dates in both spellings, such as 2026-03-17 and 20251001.
  expect(AI_MODEL_TEMPLATES.filter(({ model }) => /\d{4}-\d\d-\d\d|\d{8}/.test(model))).toEqual([]);
  // The order follows `AI_VENDORS`. The last one is found by way of the account templates, which
  // `getVendorTemplate` looks through first.
  expect(AI_VENDORS.map(getAgentAdapterForProvider)).toEqual([
    ...['deepseek_chat', 'qwen_chat', 'kimi_chat', 'zhipu_chat'],
    ...['openai_responses', 'anthropic_messages', 'gemini_native', 'kvai_chat'],
  ]);
});

test('a model is known under every name that gateways and clouds give it, and another version is another model', () => {
  // Prefixes, dates, and endings such as `:thinking` are ignored, and 4.5 equals 4-5. Where the
  // vendor is `openai` but the model is another vendor's, the second round of `findModelTemplate`
  // finds it. `gpt-5.40` must not pass for `gpt-5.4`.
  const cases: [vendor: string, name: string, model: string | undefined][] = [
    ['anthropic', 'claude-haiku-4-5-20251001', 'claude-haiku-4-5'],
    ['anthropic', 'anthropic/claude-sonnet-5', 'claude-sonnet-5'],
    ['openai', 'anthropic/claude-haiku-4.5:thinking', 'claude-haiku-4-5'],
    ['anthropic', 'us.anthropic.claude-opus-4-5-20251101-v1:0', 'claude-opus-4-5'],
    ['anthropic', 'claude-opus-4-1@20250805', 'claude-opus-4-1'],
    ['openai', 'gpt-5.4-mini-2026-03-17', 'gpt-5.4-mini'],
    ['openai', 'deepseek-ai/DeepSeek-V4-Pro-0813', 'deepseek-v4-pro'],
    ['google', 'models/gemini-3.6-flash-preview', 'gemini-3.6-flash'],
    ['anthropic', 'claude-opus-5-7', undefined],
    ['openai', 'gpt-5.40', undefined],
    ['openai', '', undefined],
  ];
  for (const [vendor, name, model] of cases) expect(findModelTemplate(vendor, name)?.model, name).toBe(model);
});

test('what may be done with a provider follows from what it is', () => {
  // The vendor outweighs a saved `kind` where the account's service is concerned: `deepseek` saved
  // as `kv_account` is still a brand, and `kvai` saved as a brand is still the account's. For a
  // relay, a saved `brand` does count.
  const cases: [provider: Partial<AiProviderRow>, capabilities: object][] = [
    [
      { vendor: 'deepseek', source: 'official' },
      { kind: 'brand', modelMode: 'builtin_select', editable: true },
    ],
    [
      { vendor: 'openai', source: 'relay' },
      { kind: 'custom', modelMode: 'remote_select', endpointSource: 'custom' },
    ],
    [
      { vendor: 'openai', source: 'relay', kind: 'brand' },
      { kind: 'brand', endpointSource: 'preset' },
    ],
    [
      { vendor: 'deepseek', endpointSource: 'custom' },
      { kind: 'brand', endpointSource: 'custom' },
    ],
    [
      { vendor: 'deepseek', kind: 'kv_account' },
      { kind: 'brand', managementPolicy: 'editable' },
    ],
    [
      { vendor: 'kvai', kind: 'brand' },
      { kind: 'kv_account', authMode: 'account_token', deletable: false },
    ],
  ];
  for (const [provider, capabilities] of cases) {
    expect(resolveProviderCapabilities(provider)).toMatchObject(capabilities);
  }
});

test('a model is asked to think at the level that suits most', () => {
  // Levels may come as an array, as JSON text or separated by commas. Medium wins if offered; low,
  // high and max give high; low and xhigh give low. A single unfamiliar level is taken as it is,
  // and the text 5 holds no list, so nothing is chosen.
  const cases: [levels: unknown, level: string][] = [
    [['low', 'medium', 'high'], 'medium'],
    ['["low","high","max"]', 'high'],
    ['low, xhigh', 'low'],
    [['ultra'], 'ultra'],
    ['5', ''],
    ['', ''],
  ];
  for (const [levels, level] of cases) expect(selectReasoningEffort(levels)).toBe(level);
});

test('a vendor that has switched a model off stops it at its own address only', () => {
  const official = getVendorTemplate('openai')?.officialBaseUrl ?? '';
  const at = (vendor: string, model: string, time: string, baseUrl: string, chatCompletionsUrl = '') =>
    getModelRetirementMessage({ vendor, baseUrl, chatCompletionsUrl }, model, new Date(time));
  const gone = '模型 gpt-5.3-codex 已于 2027-04-01 在官方 API 下线，请在 AI 设置中重新选择模型。';
  const day = '2027-04-01T00:00:00Z';
  expect(at('openai', 'gpt-5.3-codex', day, official)).toBe(gone);
  // The chat address decides, so a gateway as base address doesn't help when chats go to the
  // vendor.
  expect(at('openai', 'gpt-5.3-codex', day, 'https://gateway.example', `${official}/v1/chat`)).toBe(gone);
  // Each case misses one condition: a millisecond too early, another name, chats sent to a
  // gateway, a different host or port, an unreadable address, and a vendor without an entry in the
  // table.
  const others = [
    at('openai', 'gpt-5.3-codex', '2027-03-31T23:59:59.999Z', official),
    at('openai', 'gpt-5.3-codex-custom', day, official),
    at('openai', 'gpt-5.3-codex', day, official, 'https://gateway.example/v1/chat'),
    ...['.example.com', ':9443'].map((end) => at('openai', 'gpt-5.3-codex', day, official + end)),
    at('openai', 'gpt-5.3-codex', day, 'no address'),
    at('kvai', 'gpt-5.3-codex', day, official),
  ];
  expect(others.filter(Boolean)).toEqual([]);
});
