import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type {
  AiAdapter,
  AiAuthMode,
  AiCapabilitySource,
  AiEndpointMode,
  AiEndpointSource,
  AiManagementPolicy,
  AiModelMode,
  AiProviderKind,
  AiProviderSource,
} from '../types/ai_provider';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Saved AI providers. At most one of them is the current one. */
export const AiProviderEntity = sqliteTable('ai_providers', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  description: text('description').notNull().default(''),
  /**
   * Empty for the vendor's own icon, "builtin:" and the name of a vendor, or a small picture as a data URL.
   */
  icon: text('icon').notNull().default(''),
  vendor: text('vendor').notNull().default('openai'),
  source: text('source').$type<AiProviderSource>().notNull().default('official'),
  relayTemplateId: text('relay_template_id').notNull().default(''),
  adapter: text('adapter').$type<AiAdapter>().notNull().default('openai_compatible'),
  endpointMode: text('endpoint_mode').$type<AiEndpointMode>().notNull().default('append_v1'),
  protocol: text('protocol').notNull().default('openai_compatible'),
  /** Encrypted, like the other addresses, because an address may contain a login. */
  baseUrl: encryptedText('base_url').notNull().default(''),
  /** 1 if the address for chats is given in full, otherwise 0. */
  fullUrl: integer('full_url').notNull().default(0),
  chatCompletionsUrl: encryptedText('chat_completions_url').notNull().default(''),
  modelsUrl: encryptedText('models_url').notNull().default(''),
  /** Which of the vendor's own addresses was chosen; empty for the default. */
  endpointOptionId: text('endpoint_option_id').notNull().default(''),
  kind: text('kind').$type<AiProviderKind>().notNull().default('brand'),
  authMode: text('auth_mode').$type<AiAuthMode>().notNull().default('api_key'),
  modelMode: text('model_mode').$type<AiModelMode>().notNull().default('builtin_select'),
  managementPolicy: text('management_policy').$type<AiManagementPolicy>().notNull().default('editable'),
  endpointSource: text('endpoint_source').$type<AiEndpointSource>().notNull().default('preset'),
  /** The ids of the models as a JSON list. */
  supportedModels: text('supported_models').notNull().default(''),
  /** The id of one of this provider's saved models. */
  defaultModelId: text('default_model_id').notNull().default(''),
  apiKey: encryptedText('api_key').notNull().default(''),
  apiKeyPreview: text('api_key_preview').notNull().default(''),
  /** 1 for the current provider. */
  enabled: integer('enabled').notNull().default(0),
  /** 1 for rows of earlier versions, which got their names and addresses from the vendor's template. */
  builtin: integer('builtin').notNull().default(0),
  deletable: integer('deletable').notNull().default(1),
  sort: integer('sort').notNull().default(0),
  remark: text('remark').notNull().default(''),
  organization: text('organization').notNull().default(''),
  project: text('project').notNull().default(''),
  /** Further headers as JSON. They are encrypted, like `extraBody`, because they may contain a key. */
  extraHeaders: encryptedText('extra_headers').notNull().default(''),
  extraBody: encryptedText('extra_body').notNull().default(''),
  /** 0 uses no proxy, 1 the saved proxy below. */
  proxyType: integer('proxy_type').notNull().default(0),
  proxyId: text('proxy_id').notNull().default(''),
});

/**
 * The models of the saved providers. The defaults below may be fractions, which SQLite also stores in an
 * integer column.
 */
export const AiModelEntity = sqliteTable('ai_models', {
  ...baseColumns,
  providerId: text('provider_id').notNull().default(''),
  vendor: text('vendor').notNull().default('openai'),
  name: text('name').notNull().default(''),
  /** The provider's own name for the model. */
  model: text('model').notNull().default(''),
  enabled: integer('enabled').notNull().default(1),
  builtin: integer('builtin').notNull().default(0),
  sort: integer('sort').notNull().default(0),
  remark: text('remark').notNull().default(''),
  /** In tokens; 0 when the size isn't known. */
  contextWindow: integer('context_window').notNull().default(0),
  maxOutputTokens: integer('max_output_tokens').notNull().default(0),
  supportStream: integer('support_stream').notNull().default(1),
  supportTools: integer('support_tools').notNull().default(1),
  supportVision: integer('support_vision').notNull().default(0),
  supportJsonMode: integer('support_json_mode').notNull().default(0),
  supportReasoning: integer('support_reasoning').notNull().default(0),
  /** A JSON list. */
  reasoningEfforts: text('reasoning_efforts').notNull().default(''),
  defaultTemperature: integer('default_temperature').notNull().default(0.7),
  defaultTopP: integer('default_top_p').notNull().default(1),
  capabilitySource: text('capability_source').$type<AiCapabilitySource>().notNull().default('manual'),
});
