/** What all protocols have in common: one request goes in, and one result comes out, whatever the service speaks. */
import type { AgentModelUsage } from '../../../types/agent_model';
import type { AiProviderRow } from '../../../types/ai_provider';
import type { AccountTokenResolver } from '../account_token';
import type { AiClient } from '../client';

/** A saved provider as its adapter needs it. */
export interface AgentProviderConfig
  extends Pick<
    AiProviderRow,
    | ('name' | 'vendor' | 'baseUrl' | 'fullUrl' | 'chatCompletionsUrl')
    | ('organization' | 'project' | 'extraHeaders' | 'extraBody')
  > {
  /** The key as the service wants it; empty for the account's own provider. */
  apiKey: string;
  /** Only the account's own provider has this: it takes a token in place of a key. */
  accessTokenResolver?: AccountTokenResolver;
  /** Requests go through the provider's proxy and name lookup. */
  client: AiClient;
}

export interface AiToolCall {
  id: string;
  type: 'function';
  function: {
    name: string;
    /** JSON text as the model wrote it; nothing has checked it. */
    arguments: string;
  };
}

export interface AiTool {
  type: 'function';
  function: {
    name: string;
    description?: string;
    /** A JSON schema. */
    parameters?: Record<string, unknown>;
  };
}

/**
 * What one protocol wants back unchanged with the next request, such as signed reasoning. An adapter reads
 * only the state of its own protocol. With any other it builds the turn anew.
 */
export interface AiProviderState {
  protocol: 'chat_completions' | 'openai_responses' | 'anthropic_messages' | 'gemini_native';
  [field: string]: unknown;
}

export interface AiMessage {
  role: 'system' | 'user' | 'assistant' | 'tool';
  content: string;
  /** For the role "tool": the call that is answered. */
  tool_call_id?: string;
  /** Only the role "assistant" has this and the members below. */
  tool_calls?: AiToolCall[];
  reasoning_content?: string;
  /** This comes from saved runs, so an adapter checks it before it uses it. */
  providerState?: unknown;
}

export interface AiAdapterRequest {
  model: string;
  messages: AiMessage[];
  tools?: AiTool[];
  temperature?: number;
  topP?: number;
  /** In tokens; 0 sets no limit. */
  maxOutputTokens?: number;
  /** What the model can still give beside this request, for protocols that want a limit in any case; 0 if unknown. */
  possibleOutputTokens?: number;
  /** How hard the model is to think, such as "medium". Each protocol has its own way to say it, or none. */
  reasoningEffort?: string;
  toolChoice?: unknown;
  responseFormat?: unknown;
  /**
   * Leaves out whatever a service may not know, such as how hard the model is to think. Set once the service
   * has refused the full request.
   */
  isPlain?: boolean;
}

export interface AiAdapterResult {
  /** The id of the answer; empty if it has none. */
  id: string;
  model: string;
  content: string;
  reasoning: string;
  role: 'assistant';
  /** Why the answer has ended, in the service's own words. */
  finishReason: string;
  toolCalls: AiToolCall[];
  usage: AgentModelUsage;
  /** The service's last record; null when only pieces came. */
  raw: unknown;
  providerState?: AiProviderState;
}

/** Tells how an answer grows. If the result says more than the pieces did, the result counts. */
export type AiStreamEvent =
  | { type: 'delta'; content: string }
  | { type: 'reasoning_delta'; reasoning: string }
  /** The call as it is so far. */
  | { type: 'tool_call_delta'; toolCall: AiToolCall & { index: number } }
  | { type: 'done'; result: AiAdapterResult };

/** Talks to one provider. Every failure is an `AiAdapterError`. */
export interface ProtocolAdapter {
  chat(request: AiAdapterRequest, signal?: AbortSignal): Promise<AiAdapterResult>;
  /** A success ends with one "done" event, whose result is also the answer; a failure has none. */
  streamChat(
    request: AiAdapterRequest,
    onEvent: (event: AiStreamEvent) => void,
    signal?: AbortSignal,
  ): Promise<AiAdapterResult>;
}
