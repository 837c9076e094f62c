import type { AiModelEntity, AiProviderEntity } from '../entity/ai_provider';

export const AI_ADAPTERS = ['openai_compatible', 'anthropic_messages', 'gemini_native'] as const;
/** The protocol of a provider. */
export type AiAdapter = (typeof AI_ADAPTERS)[number];

/** The protocol that the agent uses with a vendor's models. */
export type AiAgentAdapter =
  | 'openai_responses'
  | 'anthropic_messages'
  | 'gemini_native'
  | 'deepseek_chat'
  | 'qwen_chat'
  | 'kimi_chat'
  | 'zhipu_chat'
  | 'kvai_chat';

export const AI_ENDPOINT_MODES = ['append_v1', 'full_url'] as const;
/**
 * With "append_v1", all addresses follow from the base address. With "full_url", the address for chats is
 * given in full.
 */
export type AiEndpointMode = (typeof AI_ENDPOINT_MODES)[number];

export const AI_PROVIDER_SOURCES = ['official', 'relay'] as const;
/** A provider is either the vendor itself or a gateway that the person has set up. */
export type AiProviderSource = (typeof AI_PROVIDER_SOURCES)[number];

export const AI_PROVIDER_KINDS = ['kv_account', 'brand', 'custom'] as const;
export type AiProviderKind = (typeof AI_PROVIDER_KINDS)[number];

export const AI_ENDPOINT_SOURCES = ['preset', 'custom'] as const;
/** The addresses are either the vendor's own or entered by the person. */
export type AiEndpointSource = (typeof AI_ENDPOINT_SOURCES)[number];

/** Requests carry either a key of the person's or the token of the cloud account that is signed in. */
export type AiAuthMode = 'account_token' | 'api_key';
/**
 * Where a provider's models come from: the first one that the service lists, a choice from the built-in ones,
 * or a choice from the service's own list.
 */
export type AiModelMode = 'remote_first' | 'builtin_select' | 'remote_select';
export type AiManagementPolicy = 'system_locked' | 'editable';

/** The kind of a saved provider, and what can be done with it. */
export interface AiProviderCapabilities {
  kind: AiProviderKind;
  authMode: AiAuthMode;
  modelMode: AiModelMode;
  managementPolicy: AiManagementPolicy;
  endpointSource: AiEndpointSource;
  systemOwned: boolean;
  editable: boolean;
  deletable: boolean;
}

/** A provider as it is stored, with its key encrypted. */
export type AiProviderRow = typeof AiProviderEntity.$inferSelect;
export type AiModelRecord = typeof AiModelEntity.$inferSelect;

/**
 * A provider as the page gets it. `apiKey` is always empty, and `apiKeyPreview` lets the person recognise the
 * saved key.
 */
export type AiProviderView = Omit<AiProviderRow, keyof AiProviderCapabilities> &
  AiProviderCapabilities & { models: AiModelRecord[] };

/** Fields that the program sets itself or derives from others. */
type NotGiven =
  | ('id' | 'createdTime' | 'updatedTime' | 'sort' | 'builtin' | 'deletable' | 'fullUrl')
  | ('kind' | 'authMode' | 'modelMode' | 'managementPolicy');

/**
 * The fields of a provider that a form sends. A missing field or an empty `apiKey` keeps its saved value; for
 * a new provider the value comes from the vendor's template.
 */
export type AiProviderFields = Partial<Omit<AiProviderRow, NotGiven | 'supportedModels'>> & {
  /** The ids of the models, as a list or as its JSON text. */
  supportedModels?: string | string[];
};

export type AiModelFields = Partial<Omit<AiModelRecord, 'id' | 'createdTime' | 'updatedTime' | 'sort'>>;

/** Where the program knows a model's abilities from. */
export type AiCapabilitySource = 'manual' | 'manual_unverified' | 'remote' | 'remote_unverified' | 'fallback';

/** A model that a provider offers, for the person to choose. */
export interface AiModelCandidate {
  model: string;
  name: string;
  capabilitySource: AiCapabilitySource;
  /** This and the next figure are in tokens; missing where the provider doesn't tell. */
  contextWindow?: number;
  maxOutputTokens?: number;
}

/** A model that the person has chosen on the page. */
export type AiModelPick = Pick<AiModelCandidate, 'model'> & Partial<AiModelCandidate>;

/** Why a provider's own list of models couldn't be read. */
export type AiListRefusal = 'key' | 'address' | 'unreachable' | 'empty' | 'other';

/** The models to choose from for a provider: its own list, or the built-in ones if that can't be read. */
export type AiModelDiscovery =
  | {
      source: 'remote';
      fetched: true;
      models: AiModelCandidate[];
      filtered: 0;
      verifiedCount: number;
      unverifiedCount: number;
    }
  | {
      source: 'fallback';
      fetched: false;
      models: AiModelCandidate[];
      /** This and the next two are missing when no request was possible. */
      fetchError?: string;
      refusal?: AiListRefusal;
      /** The provider's own message, if it sent one. */
      said?: string;
    };

export interface AiEndpointOption {
  id: string;
  name: string;
  baseUrl: string;
}

/** What the program knows about a vendor of models. */
export interface AiVendorTemplate {
  vendor: string;
  name: string;
  description: string;
  /**
   * Some networks give wrong addresses for a vendor's hosts. With "cloudflare_doh", a public resolver is
   * asked instead.
   */
  dnsPolicy: 'system' | 'cloudflare_doh';
  officialBaseUrl: string;
  officialBaseUrlOptions?: AiEndpointOption[];
  officialChatCompletionsUrl?: string;
  /** If it is missing, the address is derived from the base address. */
  officialModelsUrl?: string;
  /** How a request for the list of models carries the key. */
  modelsAuth: 'bearer' | 'x-api-key' | 'x-goog-api-key';
  adapter: AiAdapter;
  agentAdapter: AiAgentAdapter;
  endpointMode: AiEndpointMode;
  sort: number;
}

/** A provider that comes with the cloud account. Its paths lie below the cloud service's own address. */
export interface AiAccountProviderTemplate {
  vendor: string;
  name: string;
  description: string;
  adapter: AiAdapter;
  agentAdapter: AiAgentAdapter;
  endpointMode: AiEndpointMode;
  chatPath: string;
  modelsPath: string;
  sort: number;
}

export interface AiRelayVendorEntry {
  vendor: string;
  adapter: AiAdapter;
  endpointMode: AiEndpointMode;
  baseUrl: string;
}

/** A gateway that passes requests on to vendors. */
export interface AiRelayTemplate {
  id: string;
  name: string;
  description: string;
  website: string;
  sort: number;
  vendors: AiRelayVendorEntry[];
}

/** What the program knows about a model. */
export interface AiModelTemplate {
  vendor: string;
  name: string;
  model: string;
  contextWindow: number;
  /** 0 when the vendor gives no limit. */
  maxOutputTokens: number;
  supportStream: number;
  supportTools: number;
  supportVision: number;
  supportJsonMode: number;
  supportReasoning: number;
  reasoningEfforts: string[];
  defaultTemperature: number;
  defaultTopP: number;
}

export interface AiTemplates {
  vendors: AiVendorTemplate[];
  providers: (AiVendorTemplate & { models: AiModelTemplate[] })[];
  relayTemplates: AiRelayTemplate[];
  models: AiModelTemplate[];
  accountProviders: AiAccountProviderTemplate[];
}
