import type { AiModelTemplate } from '../../types/ai_provider';

/** The models that can work for the agent: all of them reason and call tools. */
export const AI_MODEL_TEMPLATES: AiModelTemplate[] = [
  ...agentModels(
    'openai',
    { 'gpt-6.1-sol': 'GPT-6.1 Sol', 'gpt-6-astra': 'GPT-6 Astra' },
    {
      contextWindow: 1_050_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['low', 'medium', 'high', 'xhigh', 'max'],
    },
  ),
  ...agentModels(
    'openai',
    { 'gpt-6-luna': 'GPT-6 Luna' },
    {
      contextWindow: 1_050_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['none', 'low', 'medium', 'high', 'xhigh', 'max'],
    },
  ),
  ...agentModels(
    'openai',
    { 'gpt-5.6-sol': 'GPT-5.6 Sol', 'gpt-5.6-terra': 'GPT-5.6 Terra' },
    {
      contextWindow: 1_050_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['low', 'medium', 'high', 'xhigh', 'max', 'ultra'],
    },
  ),
  ...agentModels(
    'openai',
    { 'gpt-5.6-luna': 'GPT-5.6 Luna' },
    {
      contextWindow: 1_050_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['low', 'medium', 'high', 'xhigh', 'max'],
    },
  ),
  ...agentModels(
    'openai',
    { 'gpt-5.5': 'GPT-5.5' },
    {
      contextWindow: 1_050_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['none', 'low', 'medium', 'high', 'xhigh'],
    },
  ),
  ...agentModels(
    'openai',
    { 'gpt-5.5-pro': 'GPT-5.5 Pro' },
    {
      contextWindow: 1_050_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['medium', 'high', 'xhigh'],
    },
  ),
  ...agentModels(
    'openai',
    { 'gpt-5.4': 'GPT-5.4' },
    {
      contextWindow: 1_050_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['none', 'low', 'medium', 'high', 'xhigh'],
    },
  ),
  ...agentModels(
    'openai',
    { 'gpt-5.4-pro': 'GPT-5.4 Pro' },
    {
      contextWindow: 1_050_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      supportJsonMode: 0,
      reasoningEfforts: ['medium', 'high', 'xhigh'],
    },
  ),
  ...agentModels(
    'openai',
    { 'gpt-5.4-mini': 'GPT-5.4 Mini', 'gpt-5.2': 'GPT-5.2' },
    {
      contextWindow: 400_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['none', 'low', 'medium', 'high', 'xhigh'],
    },
  ),
  ...agentModels(
    'openai',
    { 'gpt-5.2-pro': 'GPT-5.2 Pro' },
    {
      contextWindow: 400_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      supportJsonMode: 0,
      reasoningEfforts: ['medium', 'high', 'xhigh'],
    },
  ),
  ...agentModels(
    'anthropic',
    {
      'claude-opus-5-5': 'Claude Opus 5.5',
      'claude-sonnet-5-5': 'Claude Sonnet 5.5',
      'claude-haiku-5-5': 'Claude Haiku 5.5',
      'claude-fable-5-1': 'Claude Fable 5.1',
      'claude-opus-5': 'Claude Opus 5',
      'claude-sonnet-5': 'Claude Sonnet 5',
      'claude-fable-5': 'Claude Fable 5',
      'claude-opus-4-8': 'Claude Opus 4.8',
      'claude-opus-4-7': 'Claude Opus 4.7',
    },
    {
      contextWindow: 1_000_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      supportJsonMode: 0,
      reasoningEfforts: ['low', 'medium', 'high', 'xhigh', 'max'],
    },
  ),
  ...agentModels(
    'anthropic',
    { 'claude-opus-4-6': 'Claude Opus 4.6', 'claude-sonnet-4-6': 'Claude Sonnet 4.6' },
    {
      contextWindow: 1_000_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      supportJsonMode: 0,
      reasoningEfforts: ['low', 'medium', 'high', 'max'],
    },
  ),
  ...agentModels(
    'anthropic',
    { 'claude-opus-4-5': 'Claude Opus 4.5' },
    {
      contextWindow: 200_000,
      maxOutputTokens: 64_000,
      supportVision: 1,
      supportJsonMode: 0,
      reasoningEfforts: ['low', 'medium', 'high'],
    },
  ),
  ...agentModels(
    'anthropic',
    { 'claude-haiku-4-5': 'Claude Haiku 4.5' },
    { contextWindow: 200_000, maxOutputTokens: 64_000, supportVision: 1, supportJsonMode: 0 },
  ),
  ...agentModels(
    'google',
    { 'gemini-3.8-flash': 'Gemini 3.8 Flash' },
    {
      contextWindow: 1_048_576,
      maxOutputTokens: 65_536,
      supportVision: 1,
      reasoningEfforts: ['low', 'medium', 'high'],
    },
  ),
  ...agentModels(
    'google',
    {
      'gemini-3.6-flash': 'Gemini 3.6 Flash',
      'gemini-3.5-flash-lite': 'Gemini 3.5 Flash-Lite',
      'gemini-3.1-flash-lite': 'Gemini 3.1 Flash-Lite',
    },
    {
      contextWindow: 1_048_576,
      maxOutputTokens: 65_536,
      supportVision: 1,
      reasoningEfforts: ['minimal', 'low', 'medium', 'high'],
    },
  ),
  ...agentModels(
    'google',
    {
      'gemini-2.5-pro': 'Gemini 2.5 Pro',
      'gemini-2.5-flash': 'Gemini 2.5 Flash',
      'gemini-2.5-flash-lite': 'Gemini 2.5 Flash-Lite',
    },
    {
      contextWindow: 1_048_576,
      maxOutputTokens: 65_536,
      supportVision: 1,
      reasoningEfforts: ['low', 'medium', 'high'],
    },
  ),
  ...agentModels(
    'deepseek',
    { 'deepseek-flash': 'DeepSeek V4.1 Flash' },
    {
      contextWindow: 1_000_000,
      maxOutputTokens: 384_000,
      supportVision: 1,
      reasoningEfforts: ['low', 'high', 'max'],
    },
  ),
  ...agentModels(
    'deepseek',
    { 'deepseek-v4-pro': 'DeepSeek V4 Pro 0813' },
    { contextWindow: 1_000_000, maxOutputTokens: 384_000, reasoningEfforts: ['low', 'high', 'max'] },
  ),
  ...agentModels(
    'alibaba',
    { 'qwen3.8-max': 'Qwen3.8 Max' },
    {
      contextWindow: 1_000_000,
      supportVision: 1,
      supportJsonMode: 0,
      reasoningEfforts: ['low', 'medium', 'high'],
    },
  ),
  ...agentModels(
    'alibaba',
    { 'qwen3.8-flash': 'Qwen3.8 Flash' },
    {
      contextWindow: 1_000_000,
      maxOutputTokens: 131_072,
      supportVision: 1,
      reasoningEfforts: ['low', 'medium', 'high'],
    },
  ),
  ...agentModels(
    'alibaba',
    { 'qwen3.7-max': 'Qwen3.7 Max' },
    { contextWindow: 1_000_000, supportJsonMode: 0, reasoningEfforts: ['low', 'medium', 'high'] },
  ),
  ...agentModels(
    'alibaba',
    {
      'qwen3.7-plus': 'Qwen3.7 Plus',
      'qwen3.7-flash': 'Qwen3.7 Flash',
      'qwen3.6-plus': 'Qwen3.6 Plus',
      'qwen3.6-flash': 'Qwen3.6 Flash',
      'qwen3.5-plus': 'Qwen3.5 Plus',
      'qwen3.5-flash': 'Qwen3.5 Flash',
    },
    { contextWindow: 1_000_000, reasoningEfforts: ['low', 'medium', 'high'] },
  ),
  ...agentModels(
    'alibaba',
    { 'qwen3-max': 'Qwen3 Max' },
    { contextWindow: 262_144, reasoningEfforts: ['low', 'medium', 'high'] },
  ),
  ...agentModels(
    'alibaba',
    { 'qwen3-coder-plus': 'Qwen3 Coder Plus', 'qwen3-coder-flash': 'Qwen3 Coder Flash' },
    { contextWindow: 1_000_000 },
  ),
  ...agentModels('alibaba', { 'qwen3-coder-next': 'Qwen3 Coder Next' }, { contextWindow: 262_144 }),
  ...agentModels(
    'moonshot',
    { 'kimi-k3': 'Kimi K3' },
    {
      contextWindow: 1_000_000,
      maxOutputTokens: 1_048_576,
      supportVision: 1,
      reasoningEfforts: ['low', 'high', 'max'],
    },
  ),
  ...agentModels(
    'moonshot',
    {
      'kimi-k2.7-code': 'Kimi K2.7 Code',
      'kimi-k2.7-code-highspeed': 'Kimi K2.7 Code Highspeed',
      'kimi-k2.6': 'Kimi K2.6',
    },
    { contextWindow: 256_000, supportVision: 1 },
  ),
  ...agentModels(
    'zhipu',
    { 'glm-5.3': 'GLM-5.3' },
    { contextWindow: 1_000_000, maxOutputTokens: 128_000, reasoningEfforts: ['low', 'high', 'max'] },
  ),
  ...agentModels(
    'zhipu',
    { 'glm-5.3-flash': 'GLM-5.3 Flash', 'glm-5.3-flashx': 'GLM-5.3 FlashX' },
    {
      contextWindow: 1_000_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['low', 'high', 'max'],
    },
  ),
  ...agentModels(
    'zhipu',
    { 'glm-5.2': 'GLM-5.2' },
    {
      contextWindow: 1_000_000,
      maxOutputTokens: 128_000,
      reasoningEfforts: ['low', 'medium', 'high', 'xhigh', 'max'],
    },
  ),
  ...agentModels(
    'zhipu',
    {
      'glm-5.1': 'GLM-5.1',
      'glm-5': 'GLM-5',
      'glm-5-turbo': 'GLM-5 Turbo',
      'glm-4.7': 'GLM-4.7',
      'glm-4.7-flashx': 'GLM-4.7 FlashX',
      'glm-4.7-flash': 'GLM-4.7 Flash',
      'glm-4.6': 'GLM-4.6',
    },
    { contextWindow: 200_000, maxOutputTokens: 128_000 },
  ),
  ...agentModels(
    'zhipu',
    { 'glm-4.5-air': 'GLM-4.5 Air', 'glm-4.5-airx': 'GLM-4.5 AirX', 'glm-4.5-flash': 'GLM-4.5 Flash' },
    { contextWindow: 128_000, maxOutputTokens: 96_000 },
  ),
];

/** No longer offered, yet saved settings and gateways may still name them. */
export const AI_COMPATIBLE_MODEL_TEMPLATES: AiModelTemplate[] = [
  ...agentModels(
    'openai',
    { 'gpt-5.2-codex': 'GPT-5.2 Codex' },
    {
      contextWindow: 400_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['low', 'medium', 'high', 'xhigh'],
    },
  ),
  ...agentModels(
    'anthropic',
    { 'claude-opus-4-1': 'Claude Opus 4.1' },
    { contextWindow: 200_000, maxOutputTokens: 32_000, supportVision: 1, supportJsonMode: 0 },
  ),
  ...agentModels('moonshot', { 'kimi-k2.5': 'Kimi K2.5' }, { contextWindow: 256_000, supportVision: 1 }),
  ...agentModels(
    'openai',
    { 'gpt-5.4-nano': 'GPT-5.4 Nano' },
    {
      contextWindow: 400_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['none', 'low', 'medium', 'high', 'xhigh'],
    },
  ),
  ...agentModels(
    'openai',
    { 'gpt-5.3-codex': 'GPT-5.3 Codex' },
    {
      contextWindow: 400_000,
      maxOutputTokens: 128_000,
      supportVision: 1,
      reasoningEfforts: ['low', 'medium', 'high', 'xhigh'],
    },
  ),
  ...agentModels(
    'anthropic',
    { 'claude-sonnet-4-5': 'Claude Sonnet 4.5' },
    { contextWindow: 200_000, maxOutputTokens: 64_000, supportVision: 1, supportJsonMode: 0 },
  ),
  ...agentModels('zhipu', { 'glm-4.5': 'GLM-4.5' }, { contextWindow: 128_000, maxOutputTokens: 96_000 }),
  ...agentModels('zhipu', { 'glm-4.5-x': 'GLM-4.5 X' }, { contextWindow: 128_000, maxOutputTokens: 96_000 }),
  ...agentModels(
    'google',
    { 'gemini-3.5-flash': 'Gemini 3.5 Flash' },
    {
      contextWindow: 1_048_576,
      maxOutputTokens: 65_536,
      supportVision: 1,
      reasoningEfforts: ['minimal', 'low', 'medium', 'high'],
    },
  ),
  ...agentModels(
    'deepseek',
    { 'deepseek-v4-flash': 'DeepSeek V4.1 Flash' },
    {
      contextWindow: 1_000_000,
      maxOutputTokens: 384_000,
      supportVision: 1,
      reasoningEfforts: ['low', 'high', 'max'],
    },
  ),
];

/** Models of one vendor that differ in nothing but their names, by their ids. */
function agentModels(
  vendor: string,
  models: Record<string, string>,
  capabilities: Pick<AiModelTemplate, 'contextWindow'> & Partial<AiModelTemplate>,
): AiModelTemplate[] {
  return Object.entries(models).map(([model, name]) => ({
    vendor,
    name,
    model,
    maxOutputTokens: 0,
    supportStream: 1,
    supportTools: 1,
    supportVision: 0,
    supportJsonMode: 1,
    supportReasoning: 1,
    reasoningEfforts: [],
    defaultTemperature: 0,
    defaultTopP: 1,
    ...capabilities,
  }));
}
