import { common } from '../../../common/common';
import type { AgentMessage } from '../../../types/agent_message';
import type { AgentModelRequest, AgentModelResponse, AgentModelTool } from '../../../types/agent_model';
import type { AiAdapterRequest, AiMessage, AiTool, ProtocolAdapter } from '../../ai/protocols/adapter';
import {
  type ContextLimits,
  estimateMessagesTokens,
  estimateTextTokens,
  safetyReserve,
} from './context_window';
import { abortableDelay, getAgentModelRetryDecision, readFailure } from './model_retry';

/** Asks one model, and asks again where that may help. */
export class AdapterLLMClient {
  /** `limits` are what the model can take and give at most, as far as that is known. */
  constructor(
    private readonly adapter: Pick<ProtocolAdapter, 'streamChat'>,
    private readonly limits: ContextLimits = {},
    private readonly retryWait = abortableDelay,
  ) {}

  /** Streams, since a service may end a silent request, but gives only the whole answer. */
  async complete(request: AgentModelRequest, signal?: AbortSignal): Promise<AgentModelResponse> {
    const asked = this.toAdapterRequest(request);
    for (let attempt = 0; ; attempt += 1) {
      try {
        const { content, reasoning, toolCalls, usage, raw, providerState } = await this.adapter.streamChat(
          asked,
          () => {},
          signal,
        );
        return {
          ...{ content, reasoning, usage, raw },
          toolCalls: toolCalls.map(({ id, function: { name, arguments: text } }) => ({
            id,
            name,
            arguments: text,
          })),
          ...(providerState && { providerState }),
        };
      } catch (error) {
        const retry = signal?.aborted ? undefined : getAgentModelRetryDecision(error, attempt);
        if (!retry) throw error;
        if (common.shell?.facts.packaged === false) {
          const { status, code, type } = readFailure(error);
          console.warn('[AI_AGENT] model request retry', {
            attempt: attempt + 1,
            ...retry,
            status,
            code,
            type,
          });
        }
        await this.retryWait(retry.delayMs, signal);
      }
    }
  }

  private toAdapterRequest({ messages, tools, ...settings }: AgentModelRequest): AiAdapterRequest {
    return {
      ...settings,
      messages: messages.map(toAdapterMessage),
      ...(tools && { tools: tools.map(toAdapterTool) }),
      possibleOutputTokens: this.possibleOutput(messages, tools),
    };
  }

  /** All that the model can give, but no more than its window has room for beside the conversation. */
  private possibleOutput(messages: AgentMessage[], tools: AgentModelTool[] = []): number {
    const { contextWindow = 0, maxOutputTokens = 0 } = this.limits;
    if (contextWindow === 0 || maxOutputTokens === 0) return maxOutputTokens;
    const input = estimateMessagesTokens(messages) + estimateTextTokens(JSON.stringify(tools));
    return Math.max(0, Math.min(maxOutputTokens, contextWindow - input - safetyReserve(contextWindow)));
  }
}

function toAdapterMessage(message: AgentMessage): AiMessage {
  const { role, content, toolCallId, toolCalls, reasoning, providerState } = message;
  return {
    role,
    content,
    ...(toolCallId && { tool_call_id: toolCallId }),
    ...(toolCalls?.length && {
      tool_calls: toolCalls.map(({ id, name, arguments: text }) => ({
        id,
        type: 'function',
        function: { name, arguments: text },
      })),
    }),
    ...(reasoning && { reasoning_content: reasoning }),
    ...(providerState !== undefined && { providerState }),
  };
}

const toAdapterTool = (tool: AgentModelTool): AiTool => ({ type: 'function', function: tool });
