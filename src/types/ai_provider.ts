import type { AiModelEntity, AiProviderEntity } from '../entity/ai_provider';

export const AI_ADAPTERS = ['openai_compatible', 'anthropic_messages', 'gemini_native'] as const;
/** How a provider is talked to. */
export type AiAdapter = (typeof AI_ADAPTERS)[number];

/** How the agent talks to a vendor's models. */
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
/** Whether each address is derived from the base address, or the chat address is given whole. */
export type AiEndpointMode = (typeof AI_ENDPOINT_MODES)[number];

export const AI_PROVIDER_SOURCES = ['official', 'relay'] as const;
/** The vendor itself, or a gateway of the person's. */
export type AiProviderSource = (typeof AI_PROVIDER_SOURCES)[number];

export const AI_PROVIDER_KINDS = ['kv_account', 'brand', 'custom'] as const;
export type AiProviderKind = (typeof AI_PROVIDER_KINDS)[number];

export const AI_ENDPOINT_SOURCES = ['preset', 'custom'] as const;
/** Whether the addresses are the vendor's own or were entered. */
export type AiEndpointSource = (typeof AI_ENDPOINT_SOURCES)[number];

/** A key of the person's, or the token of the cloud account that is signed in. */
export type AiAuthMode = 'account_token' | 'api_key';
/** The service's first model, a choice from the built-in ones, or a choice from the service's own list. */
export type AiModelMode = 'remote_first' | 'builtin_select' | 'remote_select';
export type AiManagementPolicy = 'system_locked' | 'editable';

/** What kind of provider a saved one is, and what may be done with it. */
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

/** As it is saved: the key is encrypted. */
export type AiProviderRow = typeof AiProviderEntity.$inferSelect;
export type AiModelRecord = typeof AiModelEntity.$inferSelect;

/** A provider as the page gets it. Its `apiKey` is always empty; `apiKeyPreview` shows which one is saved. */
export type AiProviderView = Omit<AiProviderRow, keyof AiProviderCapabilities> &
  AiProviderCapabilities & { models: AiModelRecord[] };

/** Set by the program, or following from the rest. */
type NotGiven =
  | ('id' | 'createdTime' | 'updatedTime' | 'sort' | 'builtin' | 'deletable' | 'fullUrl')
  | ('kind' | 'authMode' | 'modelMode' | 'managementPolicy');

/**
 * What a form sends of a provider. What it leaves out stays as it is saved, or comes from the vendor's
 * template; so does an empty `apiKey`.
 */
export type AiProviderFields = Partial<Omit<AiProviderRow, NotGiven | 'supportedModels'>> & {
  /** Ids of models: a list, or its text. */
  supportedModels?: string | string[];
};

export type AiModelFields = Partial<Omit<AiModelRecord, 'id' | 'createdTime' | 'updatedTime' | 'sort'>>;

/** Where the knowledge of a model comes from. */
export type AiCapabilitySource = 'manual' | 'manual_unverified' | 'remote' | 'remote_unverified' | 'fallback';

/** A model that a provider offers, to be picked. */
export interface AiModelCandidate {
  model: string;
  name: string;
  capabilitySource: AiCapabilitySource;
  /** In tokens, like the next; missing where the provider doesn't say it. */
  contextWindow?: number;
  maxOutputTokens?: number;
}

/** A model as the page picks it. */
export type AiModelPick = Pick<AiModelCandidate, 'model'> & Partial<AiModelCandidate>;

/** Why a provider's own list of models can't be had. */
export type AiListRefusal = 'key' | 'address' | 'unreachable' | 'empty' | 'other';

/** The models that a provider can be given: its own list, or the built-in ones where that can't be had. */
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
      /** These are missing when no request was possible. */
      fetchError?: string;
      refusal?: AiListRefusal;
      /** The provider's own words, if it has any. */
      said?: string;
    };

export interface AiEndpointOption {
  id: string;
  name: string;
  baseUrl: string;
}

/** What the program knows of a vendor. */
export interface AiVendorTemplate {
  vendor: string;
  name: string;
  description: string;
  /** Some networks give wrong addresses for a vendor's hosts; a public resolver is then asked. */
  dnsPolicy: 'system' | 'cloudflare_doh';
  officialBaseUrl: string;
  officialBaseUrlOptions?: AiEndpointOption[];
  officialChatCompletionsUrl?: string;
  /** Without it the address follows from the base address. */
  officialModelsUrl?: string;
  /** How a request for the list of models carries the key. */
  modelsAuth: 'bearer' | 'x-api-key' | 'x-goog-api-key';
  adapter: AiAdapter;
  agentAdapter: AiAgentAdapter;
  endpointMode: AiEndpointMode;
  sort: number;
}

/** A provider that the cloud account brings along. Its addresses lie below the cloud service's own. */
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

/** What the program knows of a model. */
export interface AiModelTemplate {
  vendor: string;
  name: string;
  model: string;
  contextWindow: number;
  /** 0 when the vendor states none. */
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
