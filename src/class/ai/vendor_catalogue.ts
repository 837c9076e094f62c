/*
 * Describes as plain data the services that a provider can be made from: the vendors with a key of
 * the person's own, the one that comes with the cloud account, and the relay. The later lists are
 * derived from the earlier ones while the module loads, so the order of the declarations matters.
 * A vendor added to the first list also turns up in the relay, with its adapter and endpoint mode,
 * and among the permitted names. The account's service is kept apart, because the upkeep of saved
 * rows overwrites that provider and deletes other rows of the same vendor.
 */
import { buildSettings } from '../../common/build_settings';
import type { AiAccountProviderTemplate, AiRelayTemplate, AiVendorTemplate } from '../../types/ai_provider';

/**
 * The hosts are read once, while the module loads, and become part of the strings below, so a
 * later change to the build settings doesn't reach the templates. Paths are simply appended: a
 * host that ends in a slash would give two in a row, and a missing one would put the word
 * undefined in the address without an error. How much of the path a host has to contain differs.
 * For openai the list of models is the host plus /v1/models, so that host must come without /v1,
 * while for deepseek only /models is added.
 */
const { aiVendors: hosts } = buildSettings;

/** The vendors that a person can have a key for, in the order that they are shown in. */
export const AI_VENDOR_TEMPLATES: AiVendorTemplate[] = [
  {
    vendor: 'deepseek',
    name: 'DeepSeek',
    description: 'DeepSeek 官方 API',
    dnsPolicy: 'system',
    officialBaseUrl: hosts.deepseek,
    officialModelsUrl: `${hosts.deepseek}/models`,
    modelsAuth: 'bearer',
    adapter: 'openai_compatible',
    agentAdapter: 'deepseek_chat',
    endpointMode: 'append_v1',
    sort: 1,
  },
  {
    vendor: 'alibaba',
    name: 'Alibaba Cloud',
    description: '阿里云百炼 Qwen API',
    dnsPolicy: 'system',
    officialBaseUrl: hosts.alibaba,
    officialBaseUrlOptions: [
      { id: 'pay_as_you_go', name: '按量付费', baseUrl: hosts.alibaba },
      { id: 'token_plan', name: 'Token Plan', baseUrl: hosts.alibabaTokenPlan },
    ],
    modelsAuth: 'bearer',
    adapter: 'openai_compatible',
    agentAdapter: 'qwen_chat',
    endpointMode: 'append_v1',
    sort: 2,
  },
  {
    vendor: 'moonshot',
    name: 'Moonshot AI',
    description: 'Moonshot Kimi 官方 API',
    dnsPolicy: 'system',
    officialBaseUrl: hosts.moonshot,
    officialModelsUrl: `${hosts.moonshot}/v1/models`,
    modelsAuth: 'bearer',
    adapter: 'openai_compatible',
    agentAdapter: 'kimi_chat',
    endpointMode: 'append_v1',
    sort: 3,
  },
  {
    vendor: 'zhipu',
    name: 'Zhipu AI',
    description: '智谱 GLM 官方 API',
    dnsPolicy: 'system',
    officialBaseUrl: `${hosts.zhipu}/api/paas`,
    officialChatCompletionsUrl: `${hosts.zhipu}/api/paas/v4/chat/completions`,
    officialModelsUrl: `${hosts.zhipu}/api/paas/v4/models`,
    modelsAuth: 'bearer',
    adapter: 'openai_compatible',
    agentAdapter: 'zhipu_chat',
    endpointMode: 'full_url',
    sort: 4,
  },
  {
    vendor: 'openai',
    name: 'OpenAI',
    description: 'OpenAI 官方 API',
    dnsPolicy: 'cloudflare_doh',
    officialBaseUrl: hosts.openai,
    officialModelsUrl: `${hosts.openai}/v1/models`,
    modelsAuth: 'bearer',
    adapter: 'openai_compatible',
    agentAdapter: 'openai_responses',
    endpointMode: 'append_v1',
    sort: 5,
  },
  {
    vendor: 'anthropic',
    name: 'Anthropic',
    description: 'Anthropic Claude 官方 API',
    dnsPolicy: 'cloudflare_doh',
    officialBaseUrl: hosts.anthropic,
    officialModelsUrl: `${hosts.anthropic}/v1/models`,
    modelsAuth: 'x-api-key',
    adapter: 'anthropic_messages',
    agentAdapter: 'anthropic_messages',
    endpointMode: 'append_v1',
    sort: 6,
  },
  {
    vendor: 'google',
    name: 'Google',
    description: 'Google Gemini 原生 API',
    dnsPolicy: 'cloudflare_doh',
    officialBaseUrl: `${hosts.google}/v1beta`,
    officialModelsUrl: `${hosts.google}/v1beta/models`,
    modelsAuth: 'x-goog-api-key',
    adapter: 'gemini_native',
    agentAdapter: 'gemini_native',
    endpointMode: 'append_v1',
    sort: 7,
  },
];

/** The AI service that comes with the cloud account. */
export const AI_ACCOUNT_PROVIDER_TEMPLATES: AiAccountProviderTemplate[] = [
  {
    vendor: 'kvai',
    name: 'Kelvo AI',
    description: '使用当前Kelvo账户，无需填写 API Key。',
    adapter: 'openai_compatible',
    agentAdapter: 'kvai_chat',
    endpointMode: 'full_url',
    chatPath: '/kvai/v1/chat/completions',
    modelsPath: '/kvai/v1/models?capabilities=TG&page_no=1&page_size=20',
    sort: 0,
  },
];

/** A gateway speaks like the vendor that it relays to; only its address is the person's. */
export const AI_RELAY_TEMPLATES: AiRelayTemplate[] = [
  {
    id: 'manual-relay',
    name: '手动中转',
    description: '用户自行填写中转 API 地址；Agent 仍按所选厂商的专用适配器调用。',
    website: '',
    sort: 99,
    vendors: AI_VENDOR_TEMPLATES.map(({ vendor, adapter, endpointMode }) => ({
      vendor,
      adapter,
      endpointMode,
      baseUrl: '',
    })),
  },
];

/** Every vendor that a saved provider may have. */
export const AI_VENDORS = [...AI_VENDOR_TEMPLATES, ...AI_ACCOUNT_PROVIDER_TEMPLATES].map(
  ({ vendor }) => vendor,
);

/** Whether the vendor's provider belongs to the cloud account, and so to this program alone. */
export const isAccountProviderVendor = (vendor: string | undefined) =>
  AI_ACCOUNT_PROVIDER_TEMPLATES.some((template) => template.vendor === vendor);
