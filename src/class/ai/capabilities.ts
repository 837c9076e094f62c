import {
  AI_ENDPOINT_SOURCES,
  AI_PROVIDER_KINDS,
  type AiAdapter,
  type AiProviderCapabilities,
  type AiProviderRow,
} from '../../types/ai_provider';
import { isAccountProviderVendor } from './vendor_catalogue';

/**
 * What may be done with a provider. That follows from what the provider is, never from what was saved of it
 * before, so that no record from elsewhere can make a provider that nobody may change.
 */
export function resolveProviderCapabilities({
  vendor,
  kind,
  source,
  endpointSource,
}: Partial<Pick<AiProviderRow, 'vendor' | 'kind' | 'source' | 'endpointSource'>>): AiProviderCapabilities {
  if (isAccountProviderVendor(vendor)) {
    return {
      kind: 'kv_account',
      authMode: 'account_token',
      modelMode: 'remote_first',
      managementPolicy: 'system_locked',
      endpointSource: 'preset',
      systemOwned: true,
      editable: false,
      deletable: false,
    };
  }
  const own = { authMode: 'api_key', managementPolicy: 'editable', systemOwned: false } as const;
  const allowed = { ...own, editable: true, deletable: true };
  const saved = kind && kind !== 'kv_account' && AI_PROVIDER_KINDS.includes(kind) ? kind : undefined;
  if ((saved ?? (source === 'relay' ? 'custom' : 'brand')) === 'custom') {
    return { ...allowed, kind: 'custom', modelMode: 'remote_select', endpointSource: 'custom' };
  }
  const isKnown = endpointSource && AI_ENDPOINT_SOURCES.includes(endpointSource);
  return {
    ...allowed,
    kind: 'brand',
    modelMode: 'builtin_select',
    endpointSource: isKnown ? endpointSource : 'preset',
  };
}

export function getProtocolForAdapter(adapter: AiAdapter): string {
  if (adapter === 'anthropic_messages') return 'anthropic';
  return adapter === 'gemini_native' ? 'google' : 'openai_compatible';
}

/** Both ends of a key, which are enough for its owner to know it again. */
export function getApiKeyPreview(apiKey: string | null | undefined): string {
  if (!apiKey) return '';
  return apiKey.length <= 8 ? '****' : `${apiKey.slice(0, 4)}****${apiKey.slice(-4)}`;
}
