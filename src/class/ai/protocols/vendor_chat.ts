/** Vendors that speak chat completions, but have words of their own for how hard a model is to think. */
import { familyIn } from '../model_names';
import type { AiAdapterRequest } from './adapter';
import { OpenAiCompatibleAdapter } from './openai_compatible';

type Body = Record<string, unknown>;

/** These models take no temperature while they think, whoever has set it. */
abstract class ReasoningChatAdapter extends OpenAiCompatibleAdapter {
  /** Members that replace those of the body. An undefined one is taken out of it. */
  protected abstract controls(request: AiAdapterRequest, body: Body): Body;

  protected override bodyFor(request: AiAdapterRequest, isStream: boolean, extraBody: Body): Body {
    const body = super.bodyFor(request, isStream, extraBody);
    const controls = request.isPlain ? {} : this.controls(request, body);
    return { ...body, temperature: undefined, top_p: undefined, ...controls };
  }
}

const DEEPSEEK_EFFORTS: Record<string, string> = { max: 'max', ultra: 'max', low: 'low', minimal: 'low' };

export class DeepSeekChatAdapter extends ReasoningChatAdapter {
  protected controls({ reasoningEffort = '' }: AiAdapterRequest): Body {
    return { thinking: { type: 'enabled' }, reasoning_effort: DEEPSEEK_EFFORTS[reasoningEffort] ?? 'high' };
  }
}

const QWEN_CONFIGURABLE_THINKING_MODELS = [
  ...['qwen3.8-max', 'qwen3.8-flash', 'qwen3.7-max', 'qwen3.7-plus', 'qwen3.7-flash'],
  ...['qwen3.6-plus', 'qwen3.6-flash', 'qwen3.5-plus', 'qwen3.5-flash', 'qwen3-max'],
];
/** These models can use what they have thought in earlier turns. */
const QWEN_PRESERVED_THINKING_MODELS = [
  ...['qwen3.8-max', 'qwen3.8-flash', 'qwen3.7-max', 'qwen3.7-plus', 'qwen3.7-flash'],
  'qwen3.6-plus',
];
const DEFAULT_THINKING_TOKENS = 8192;
const QWEN_THINKING_TOKENS: Record<string, number> = { low: 4096, high: 16_384 };

export class QwenChatAdapter extends ReasoningChatAdapter {
  protected controls({ model, reasoningEffort = '' }: AiAdapterRequest): Body {
    return {
      ...(familyIn(QWEN_CONFIGURABLE_THINKING_MODELS, model) && {
        enable_thinking: true,
        thinking_budget: QWEN_THINKING_TOKENS[reasoningEffort] ?? DEFAULT_THINKING_TOKENS,
      }),
      ...(familyIn(QWEN_PRESERVED_THINKING_MODELS, model) && { preserve_thinking: true }),
    };
  }
}

const KIMI_THINKING: Record<string, Body> = {
  'kimi-k2.7-code': { type: 'enabled', keep: 'all' },
  'kimi-k2.7-code-highspeed': { type: 'enabled', keep: 'all' },
  'kimi-k2.6': { type: 'enabled', keep: 'all' },
  'kimi-k2.5': { type: 'enabled' },
};
const KIMI_EFFORTS: Record<string, string> = { medium: 'high', xhigh: 'max' };

export class KimiChatAdapter extends ReasoningChatAdapter {
  protected controls({ model, reasoningEffort }: AiAdapterRequest, body: Body): Body {
    if (!familyIn(['kimi-k3'], model)) {
      const known = familyIn(Object.keys(KIMI_THINKING), model);
      return known ? { thinking: KIMI_THINKING[known] } : {};
    }
    return {
      ...(body.max_tokens !== undefined && {
        max_tokens: undefined,
        max_completion_tokens: body.max_tokens,
      }),
      ...(reasoningEffort && { reasoning_effort: KIMI_EFFORTS[reasoningEffort] ?? reasoningEffort }),
    };
  }
}

const ZHIPU_CONFIGURABLE_EFFORT_MODELS = ['glm-5.2', 'glm-5.3', 'glm-5.3-flash', 'glm-5.3-flashx'];

export class ZhipuChatAdapter extends ReasoningChatAdapter {
  protected controls({ model, reasoningEffort }: AiAdapterRequest): Body {
    const takesEffort = reasoningEffort && familyIn(ZHIPU_CONFIGURABLE_EFFORT_MODELS, model);
    return { thinking: { type: 'enabled' }, ...(takesEffort && { reasoning_effort: reasoningEffort }) };
  }
}
