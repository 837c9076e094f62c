import { common } from '../../../common/common';
import type { AgentMessage } from '../../../types/agent_message';
import type { AgentModelRequest, AgentModelResponse, AgentModelTool } from '../../../types/agent_model';
import { SILENCE_LIMIT_MS } from '../../ai/client';
import type {
  AiAdapterRequest,
  AiAdapterResult,
  AiMessage,
  AiTool,
  ProtocolAdapter,
} from '../../ai/protocols/adapter';
import { badAnswerIn } from './bad_answers';
import {
  type ContextLimits,
  estimateMessagesTokens,
  estimateTextTokens,
  safetyReserve,
} from './context_window';
import { abortableDelay, getAgentModelRetryDecision, getOutageDelay, readFailure } from './model_retry';

/** Why a request takes long. */
interface ModelWaiting {
  /** "outage" means that the service can't be reached or is busy, "silence" that it says nothing. */
  reason: 'outage' | 'silence';
  /** The time when the service is asked once more, or no longer waited for; ISO 8601, UTC. */
  until: string;
}

/** Services report that a model is thinking. So if one says nothing for this long, the person is told. */
const SILENT_AFTER_MS = 20_000;

/** A shorter delay isn't told, as nobody would have the time to read of it. */
const TOLD_DELAY_MS = 1000;

/** Asks one model, and asks again where that may help. */
export class AdapterLLMClient {
  /**
   * Once the service has answered, its address and key are known to be right, and an outage is waited out.
   */
  hasAnswered = false;
  /** Called with what a request waits for, and with nothing when that is over. */
  onWaiting: (waiting?: ModelWaiting) => void = () => {};

  /** `limits` are what the model can take and give at most, as far as that is known. */
  constructor(
    private readonly adapter: Pick<ProtocolAdapter, 'streamChat'>,
    private readonly limits: ContextLimits = {},
    private readonly retryWait = abortableDelay,
  ) {}

  /** The answer is streamed, since a service may end a silent request, but only the whole of it is given. */
  async complete(request: AgentModelRequest, signal?: AbortSignal): Promise<AgentModelResponse> {
    const asked = this.toAdapterRequest(request);
    let failingSince: number | undefined;
    for (let attempt = 0; ; attempt += 1) {
      try {
        const { content, reasoning, toolCalls, usage, raw, providerState } = await this.ask(asked, signal);
        this.hasAnswered = true;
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
        failingSince ??= performance.now();
        const delayMs = signal?.aborted ? undefined : this.delayAfter(error, attempt, failingSince);
        if (delayMs === undefined) throw error;
        if (common.shell?.facts.packaged === false) {
          const { status, code, type } = readFailure(error);
          console.warn('[AI_AGENT] model request retry', {
            attempt: attempt + 1,
            ...{ delayMs, status, code, type },
          });
        }
        const isTold = delayMs >= TOLD_DELAY_MS;
        if (isTold) this.onWaiting({ reason: 'outage', until: isoIn(delayMs) });
        await this.retryWait(delayMs, signal);
        // The outage is no longer told, as the next answer may take long by itself.
        if (isTold) this.onWaiting();
      }
    }
  }

  private delayAfter(error: unknown, attempt: number, failingSince: number): number | undefined {
    // Some services report a useless answer with the status of an outage. The same question would get the
    // same answer.
    if (badAnswerIn(error)) return undefined;
    if (this.hasAnswered) return getOutageDelay(error, attempt, performance.now() - failingSince);
    return getAgentModelRetryDecision(error, attempt)?.delayMs;
  }

  /** Sends one request, and reports when the service is silent for long. */
  private async ask(asked: AiAdapterRequest, signal?: AbortSignal): Promise<AiAdapterResult> {
    let isSilent = false;
    const silence = setTimeout(() => {
      isSilent = true;
      this.onWaiting({
        reason: 'silence',
        until: isoIn(SILENCE_LIMIT_MS - SILENT_AFTER_MS),
      });
    }, SILENT_AFTER_MS).unref();
    const hear = () => {
      silence.refresh();
      if (isSilent) this.onWaiting();
      isSilent = false;
    };
    try {
      return await this.adapter.streamChat(asked, hear, signal);
    } finally {
      clearTimeout(silence);
      if (isSilent) this.onWaiting();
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

  /**
   * The longest answer that the model can give, but no more than its window has room for beside the
   * conversation.
   */
  private possibleOutput(messages: AgentMessage[], tools: AgentModelTool[] = []): number {
    const { contextWindow = 0, maxOutputTokens = 0 } = this.limits;
    if (contextWindow === 0 || maxOutputTokens === 0) return maxOutputTokens;
    const input = estimateMessagesTokens(messages) + estimateTextTokens(JSON.stringify(tools));
    return Math.max(0, Math.min(maxOutputTokens, contextWindow - input - safetyReserve(contextWindow)));
  }
}

const isoIn = (delayMs: number) => new Date(Date.now() + delayMs).toISOString();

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
