/*
 * Puts a request into the form of chat completions and has its answer read. PostedAdapter calls
 * these methods: first for the address, then for body and headers, and finally for a reader, which
 * is a new ChatStream for each stream. The adapter for Responses inherits the headers and replaces
 * the rest that differs.
 */
import type { AiAdapterRequest, AiAdapterResult, AiStreamEvent } from './adapter';
import { endpointOf } from './addresses';
import { ChatStream, readChatAnswer } from './chat_answer';
import { chatMessages } from './chat_messages';
import { PostedAdapter, type StreamedAnswer } from './posted_adapter';

/**
 * The chat completions protocol, which most services speak. Vendors that say more in a request change its
 * body.
 */
export class OpenAiCompatibleAdapter extends PostedAdapter {
  /**
   * Declared as string, since the literal type inferred otherwise would forbid a subclass another
   * name.
   */
  protected readonly protocol: string = 'chat_completions';
  protected readonly endpoint = {
    vendor: 'OpenAI',
    name: 'Chat Completions',
    example: 'https://api.example.com/v1/chat/completions',
  };

  protected urlFor(): string {
    return endpointOf(this.config, 'chat');
  }

  protected headersFor(_request: AiAdapterRequest, credential: string): Record<string, string> {
    const { organization, project } = this.config;
    // An empty organization or project spreads to nothing, so no empty header is sent.
    return {
      authorization: `Bearer ${credential}`,
      ...(organization && { 'openai-organization': organization }),
      ...(project && { 'openai-project': project }),
    };
  }

  protected bodyFor(
    request: AiAdapterRequest,
    isStream: boolean,
    extraBody: Record<string, unknown>,
  ): Record<string, unknown> {
    const { model, messages, tools, toolChoice, responseFormat, isPlain = false } = request;
    const { temperature, topP, maxOutputTokens } = request;
    // Members that are undefined vanish when the body becomes JSON. The order matters: extraBody
    // comes last and replaces whole members, so an added stream_options isn't merged with this
    // one. A plain request leaves out what a service may not know.
    return {
      model,
      messages: chatMessages(model, messages, isPlain),
      stream: isStream,
      tools: tools?.length ? tools : undefined,
      tool_choice: toolChoice,
      response_format: responseFormat,
      ...(!isPlain && {
        // Services count the tokens of a stream only if they are asked to.
        stream_options: isStream ? { include_usage: true } : undefined,
        temperature,
        top_p: topP,
        max_tokens: maxOutputTokens || undefined,
      }),
      ...extraBody,
    };
  }

  protected readAnswer(answer: unknown): AiAdapterResult {
    return readChatAnswer(answer);
  }

  protected openStream(model: string, onEvent: (event: AiStreamEvent) => void): StreamedAnswer {
    return new ChatStream(model, onEvent);
  }
}
