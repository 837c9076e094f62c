/*
 * Builds the two lists of known models once, while the module loads. Each call of agentModels
 * hands over a vendor, the limits and abilities its models share, and a short row for each model;
 * the rows that come back are spread into one flat array. A vendor appears in several calls
 * because a group can hold only models whose shared values agree, and because the order of the
 * calls is the order in the array: GLM-5.2 has the limits of GLM-5.3 but stands in a later call,
 * and so comes after the Flash models. A function declaration is hoisted, which lets the arrays
 * call the helper before its place in the text.
 */
import type { AiModelTemplate } from '../../types/ai_provider';

/** The models that can work for the agent: all of them reason and call tools. */
export const AI_MODEL_TEMPLATES: AiModelTemplate[] = [
  ...agentModels('openai', { contextWindow: 1_050_000, maxOutputTokens: 128_000, supportVision: 1 }, [
    ['gpt-6.1-sol', 'GPT-6.1 Sol', 'low medium high xhigh max'],
    ['gpt-6-astra', 'GPT-6 Astra', 'low medium high xhigh max'],
    ['gpt-6-luna', 'GPT-6 Luna', 'none low medium high xhigh max'],
    ['gpt-5.6-sol', 'GPT-5.6 Sol', 'low medium high xhigh max ultra'],
    ['gpt-5.6-terra', 'GPT-5.6 Terra', 'low medium high xhigh max ultra'],
    ['gpt-5.6-luna', 'GPT-5.6 Luna', 'low medium high xhigh max'],
    ['gpt-5.5', 'GPT-5.5', 'none low medium high xhigh'],
    ['gpt-5.5-pro', 'GPT-5.5 Pro', 'medium high xhigh'],
    ['gpt-5.4', 'GPT-5.4', 'none low medium high xhigh'],
  ]),
  ...agentModels(
    'openai',
    { contextWindow: 1_050_000, maxOutputTokens: 128_000, supportVision: 1, supportJsonMode: 0 },
    [['gpt-5.4-pro', 'GPT-5.4 Pro', 'medium high xhigh']],
  ),
  ...agentModels('openai', { contextWindow: 400_000, maxOutputTokens: 128_000, supportVision: 1 }, [
    ['gpt-5.4-mini', 'GPT-5.4 Mini', 'none low medium high xhigh'],
    ['gpt-5.2', 'GPT-5.2', 'none low medium high xhigh'],
  ]),
  ...agentModels(
    'openai',
    { contextWindow: 400_000, maxOutputTokens: 128_000, supportVision: 1, supportJsonMode: 0 },
    [['gpt-5.2-pro', 'GPT-5.2 Pro', 'medium high xhigh']],
  ),
  ...agentModels(
    'anthropic',
    { contextWindow: 1_000_000, maxOutputTokens: 128_000, supportVision: 1, supportJsonMode: 0 },
    [
      ['claude-opus-5-5', 'Claude Opus 5.5', 'low medium high xhigh max'],
      ['claude-sonnet-5-5', 'Claude Sonnet 5.5', 'low medium high xhigh max'],
      ['claude-haiku-5-5', 'Claude Haiku 5.5', 'low medium high xhigh max'],
      ['claude-fable-5-1', 'Claude Fable 5.1', 'low medium high xhigh max'],
      ['claude-opus-5', 'Claude Opus 5', 'low medium high xhigh max'],
      ['claude-sonnet-5', 'Claude Sonnet 5', 'low medium high xhigh max'],
      ['claude-fable-5', 'Claude Fable 5', 'low medium high xhigh max'],
      ['claude-opus-4-8', 'Claude Opus 4.8', 'low medium high xhigh max'],
      ['claude-opus-4-7', 'Claude Opus 4.7', 'low medium high xhigh max'],
      ['claude-opus-4-6', 'Claude Opus 4.6', 'low medium high max'],
      ['claude-sonnet-4-6', 'Claude Sonnet 4.6', 'low medium high max'],
    ],
  ),
  ...agentModels(
    'anthropic',
    { contextWindow: 200_000, maxOutputTokens: 64_000, supportVision: 1, supportJsonMode: 0 },
    [
      ['claude-opus-4-5', 'Claude Opus 4.5', 'low medium high'],
      ['claude-haiku-4-5', 'Claude Haiku 4.5'],
    ],
  ),
  ...agentModels('google', { contextWindow: 1_048_576, maxOutputTokens: 65_536, supportVision: 1 }, [
    ['gemini-3.8-flash', 'Gemini 3.8 Flash', 'low medium high'],
    ['gemini-3.6-flash', 'Gemini 3.6 Flash', 'minimal low medium high'],
    ['gemini-3.5-flash-lite', 'Gemini 3.5 Flash-Lite', 'minimal low medium high'],
    ['gemini-3.1-flash-lite', 'Gemini 3.1 Flash-Lite', 'minimal low medium high'],
    ['gemini-2.5-pro', 'Gemini 2.5 Pro', 'low medium high'],
    ['gemini-2.5-flash', 'Gemini 2.5 Flash', 'low medium high'],
    ['gemini-2.5-flash-lite', 'Gemini 2.5 Flash-Lite', 'low medium high'],
  ]),
  ...agentModels('deepseek', { contextWindow: 1_000_000, maxOutputTokens: 384_000, supportVision: 1 }, [
    ['deepseek-flash', 'DeepSeek V4.1 Flash', 'low high max'],
  ]),
  ...agentModels('deepseek', { contextWindow: 1_000_000, maxOutputTokens: 384_000 }, [
    ['deepseek-v4-pro', 'DeepSeek V4 Pro 0813', 'low high max'],
  ]),
  ...agentModels('alibaba', { contextWindow: 1_000_000, supportVision: 1, supportJsonMode: 0 }, [
    ['qwen3.8-max', 'Qwen3.8 Max', 'low medium high'],
  ]),
  ...agentModels('alibaba', { contextWindow: 1_000_000, maxOutputTokens: 131_072, supportVision: 1 }, [
    ['qwen3.8-flash', 'Qwen3.8 Flash', 'low medium high'],
  ]),
  ...agentModels('alibaba', { contextWindow: 1_000_000, supportJsonMode: 0 }, [
    ['qwen3.7-max', 'Qwen3.7 Max', 'low medium high'],
  ]),
  ...agentModels('alibaba', { contextWindow: 1_000_000 }, [
    ['qwen3.7-plus', 'Qwen3.7 Plus', 'low medium high'],
    ['qwen3.7-flash', 'Qwen3.7 Flash', 'low medium high'],
    ['qwen3.6-plus', 'Qwen3.6 Plus', 'low medium high'],
    ['qwen3.6-flash', 'Qwen3.6 Flash', 'low medium high'],
    ['qwen3.5-plus', 'Qwen3.5 Plus', 'low medium high'],
    ['qwen3.5-flash', 'Qwen3.5 Flash', 'low medium high'],
  ]),
  ...agentModels('alibaba', { contextWindow: 262_144 }, [['qwen3-max', 'Qwen3 Max', 'low medium high']]),
  ...agentModels('alibaba', { contextWindow: 1_000_000 }, [
    ['qwen3-coder-plus', 'Qwen3 Coder Plus'],
    ['qwen3-coder-flash', 'Qwen3 Coder Flash'],
  ]),
  ...agentModels('alibaba', { contextWindow: 262_144 }, [['qwen3-coder-next', 'Qwen3 Coder Next']]),
  ...agentModels('moonshot', { contextWindow: 1_000_000, maxOutputTokens: 1_048_576, supportVision: 1 }, [
    ['kimi-k3', 'Kimi K3', 'low high max'],
  ]),
  ...agentModels('moonshot', { contextWindow: 256_000, supportVision: 1 }, [
    ['kimi-k2.7-code', 'Kimi K2.7 Code'],
    ['kimi-k2.7-code-highspeed', 'Kimi K2.7 Code Highspeed'],
    ['kimi-k2.6', 'Kimi K2.6'],
  ]),
  ...agentModels('zhipu', { contextWindow: 1_000_000, maxOutputTokens: 128_000 }, [
    ['glm-5.3', 'GLM-5.3', 'low high max'],
  ]),
  ...agentModels('zhipu', { contextWindow: 1_000_000, maxOutputTokens: 128_000, supportVision: 1 }, [
    ['glm-5.3-flash', 'GLM-5.3 Flash', 'low high max'],
    ['glm-5.3-flashx', 'GLM-5.3 FlashX', 'low high max'],
  ]),
  ...agentModels('zhipu', { contextWindow: 1_000_000, maxOutputTokens: 128_000 }, [
    ['glm-5.2', 'GLM-5.2', 'low medium high xhigh max'],
  ]),
  ...agentModels('zhipu', { contextWindow: 200_000, maxOutputTokens: 128_000 }, [
    ['glm-5.1', 'GLM-5.1'],
    ['glm-5', 'GLM-5'],
    ['glm-5-turbo', 'GLM-5 Turbo'],
    ['glm-4.7', 'GLM-4.7'],
    ['glm-4.7-flashx', 'GLM-4.7 FlashX'],
    ['glm-4.7-flash', 'GLM-4.7 Flash'],
    ['glm-4.6', 'GLM-4.6'],
  ]),
  ...agentModels('zhipu', { contextWindow: 128_000, maxOutputTokens: 96_000 }, [
    ['glm-4.5-air', 'GLM-4.5 Air'],
    ['glm-4.5-airx', 'GLM-4.5 AirX'],
    ['glm-4.5-flash', 'GLM-4.5 Flash'],
  ]),
];

/** Models that are no longer offered. Saved settings and gateways may still name them. */
export const AI_COMPATIBLE_MODEL_TEMPLATES: AiModelTemplate[] = [
  ...agentModels('openai', { contextWindow: 400_000, maxOutputTokens: 128_000, supportVision: 1 }, [
    ['gpt-5.2-codex', 'GPT-5.2 Codex', 'low medium high xhigh'],
  ]),
  ...agentModels(
    'anthropic',
    { contextWindow: 200_000, maxOutputTokens: 32_000, supportVision: 1, supportJsonMode: 0 },
    [['claude-opus-4-1', 'Claude Opus 4.1']],
  ),
  ...agentModels('moonshot', { contextWindow: 256_000, supportVision: 1 }, [['kimi-k2.5', 'Kimi K2.5']]),
  ...agentModels('openai', { contextWindow: 400_000, maxOutputTokens: 128_000, supportVision: 1 }, [
    ['gpt-5.4-nano', 'GPT-5.4 Nano', 'none low medium high xhigh'],
    ['gpt-5.3-codex', 'GPT-5.3 Codex', 'low medium high xhigh'],
  ]),
  ...agentModels(
    'anthropic',
    { contextWindow: 200_000, maxOutputTokens: 64_000, supportVision: 1, supportJsonMode: 0 },
    [['claude-sonnet-4-5', 'Claude Sonnet 4.5']],
  ),
  ...agentModels('zhipu', { contextWindow: 128_000, maxOutputTokens: 96_000 }, [
    ['glm-4.5', 'GLM-4.5'],
    ['glm-4.5-x', 'GLM-4.5 X'],
  ]),
  ...agentModels('google', { contextWindow: 1_048_576, maxOutputTokens: 65_536, supportVision: 1 }, [
    ['gemini-3.5-flash', 'Gemini 3.5 Flash', 'minimal low medium high'],
  ]),
  ...agentModels('deepseek', { contextWindow: 1_000_000, maxOutputTokens: 384_000, supportVision: 1 }, [
    ['deepseek-v4-flash', 'DeepSeek V4.1 Flash', 'low high max'],
  ]),
];

/** Models of one vendor that differ in their names and in how hard they can be told to think. */
function agentModels(
  vendor: string,
  capabilities: Pick<AiModelTemplate, 'contextWindow'> & Partial<AiModelTemplate>,
  models: [model: string, name: string, reasoningEfforts?: string][],
): AiModelTemplate[] {
  // The shared capabilities are spread last, so they replace the defaults above them: the group of
  // GPT-5.4 Pro gives supportJsonMode 0, which wins over the 1 here. Moving the spread up would
  // undo such exceptions without an error. A group without maxOutputTokens, as that of Kimi K2.6,
  // keeps 0. The efforts are written as one text with single spaces: 'low high max' becomes
  // ['low', 'high', 'max'], and a second space would add an empty effort. A row without that text
  // gets an empty list, although supportReasoning stays 1.
  return models.map(([model, name, reasoningEfforts]) => ({
    vendor,
    name,
    model,
    maxOutputTokens: 0,
    supportStream: 1,
    supportTools: 1,
    supportVision: 0,
    supportJsonMode: 1,
    supportReasoning: 1,
    reasoningEfforts: reasoningEfforts?.split(' ') ?? [],
    defaultTemperature: 0,
    defaultTopP: 1,
    ...capabilities,
  }));
}
