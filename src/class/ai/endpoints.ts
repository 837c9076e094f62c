import { buildSettings } from '../../common/build_settings';
import type { AiAccountProviderTemplate, AiVendorTemplate } from '../../types/ai_provider';

const AI_ENDPOINT_SUFFIXES = {
  chat: '/chat/completions',
  responses: '/responses',
  models: '/models',
  messages: '/messages',
} as const;

const ENDPOINT = new RegExp(`(${Object.values(AI_ENDPOINT_SUFFIXES).join('|')})$`, 'i');
/**
 * Ends of addresses that need no version any more: /v1, /v4 or /v1beta1, or a root that speaks the common
 * protocol.
 */
const VERSION_ROOT = /\/(v\d+([a-z]+\d*)?|openai)$/i;

/**
 * The address of an endpoint. People paste the origin, the root of a version or the address of another
 * endpoint, and all lead to the right one.
 */
export function resolveAiEndpoint(
  baseUrl: string | null | undefined,
  kind: keyof typeof AI_ENDPOINT_SUFFIXES,
): string {
  const address = (baseUrl ?? '').trim();
  if (!address) return '';
  const suffix = AI_ENDPOINT_SUFFIXES[kind];
  return changePath(address, (path) => {
    if (ENDPOINT.test(path)) return path.replace(ENDPOINT, suffix);
    return path + (VERSION_ROOT.test(path) ? '' : '/v1') + suffix;
  });
}

/**
 * Changes the path of an address, without the slashes at its end. A query stays, since a gateway may need it.
 */
export function changePath(address: string, change: (path: string) => string): string {
  const end = address.search(/[?#]/);
  if (end < 0) return change(withoutTrailingSlashes(address));
  return change(withoutTrailingSlashes(address.slice(0, end))) + address.slice(end);
}

/** The vendor's address that was chosen, or its usual one. */
export function resolveVendorBaseUrl(
  { officialBaseUrl, officialBaseUrlOptions }: AiVendorTemplate,
  endpointOptionId: string | null | undefined,
): string {
  const id = (endpointOptionId ?? '').trim();
  return officialBaseUrlOptions?.find((option) => option.id === id)?.baseUrl ?? officialBaseUrl;
}

export function resolveAccountProviderEndpoints({ chatPath, modelsPath }: AiAccountProviderTemplate) {
  const origin = withoutTrailingSlashes(buildSettings.api);
  const chatCompletionsUrl = origin + chatPath;
  return {
    baseUrl: chatCompletionsUrl.replace(/\/chat\/completions$/, ''),
    chatCompletionsUrl,
    modelsUrl: origin + modelsPath,
  };
}

/** This is a loop, as a pattern would try again at every slash of a long row. */
function withoutTrailingSlashes(text: string): string {
  let end = text.length;
  while (text[end - 1] === '/') end -= 1;
  return text.slice(0, end);
}
