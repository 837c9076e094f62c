/** Finds where requests go, from what a person has entered. */
import { say } from '../../../common/say';
import { resolveAiEndpoint } from '../endpoints';
import type { AgentProviderConfig } from './adapter';
import { configError } from './adapter_error';

type Addresses = Pick<AgentProviderConfig, 'baseUrl' | 'chatCompletionsUrl' | 'fullUrl'>;

/** A whole address stands as it was entered; any other gets the protocol's own path. */
export function endpointOf(config: Addresses, kind: 'chat' | 'messages'): string {
  if (config.chatCompletionsUrl.trim()) return requireHttp(config, 'chatCompletionsUrl');
  if (config.fullUrl === 1) throw configError('missing_chat_url', say('AI_CHAT_ADDRESS_MISSING'));
  return resolveAiEndpoint(requireHttp(config, 'baseUrl'), kind);
}

export function requireHttp(
  config: Addresses,
  field: 'baseUrl' | 'chatCompletionsUrl',
  message = say('AI_ADDRESS_NO_HTTP'),
): string {
  const address = config[field].trim();
  if (/^https?:\/\//i.test(address)) return address;
  throw configError('invalid_base_url', message, { [field]: address });
}
