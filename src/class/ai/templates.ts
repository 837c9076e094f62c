/** What the program knows of vendors and models, by their names. */
import type {
  AiAgentAdapter,
  AiModelTemplate,
  AiProviderRow,
  AiTemplates,
  AiVendorTemplate,
} from '../../types/ai_provider';
import { getProtocolForAdapter } from './capabilities';
import { resolveAccountProviderEndpoints, resolveVendorBaseUrl } from './endpoints';
import { AI_COMPATIBLE_MODEL_TEMPLATES, AI_MODEL_TEMPLATES } from './model_catalogue';
import { familyIn } from './model_names';
import { AI_ACCOUNT_PROVIDER_TEMPLATES, AI_RELAY_TEMPLATES, AI_VENDOR_TEMPLATES } from './vendor_catalogue';

export function listTemplates(): AiTemplates {
  return {
    vendors: AI_VENDOR_TEMPLATES,
    providers: AI_VENDOR_TEMPLATES.map((template) => ({ ...template, models: modelsOf(template.vendor) })),
    relayTemplates: AI_RELAY_TEMPLATES,
    models: AI_MODEL_TEMPLATES,
    accountProviders: AI_ACCOUNT_PROVIDER_TEMPLATES,
  };
}

export const modelsOf = (vendor: string) =>
  AI_MODEL_TEMPLATES.filter((template) => template.vendor === vendor);

export const getBrandTemplate = (vendor: string) =>
  AI_VENDOR_TEMPLATES.find((template) => template.vendor === vendor);

/** The account's own service counts as a vendor, too. Its address follows from that of the cloud service. */
export function getVendorTemplate(vendor: string): AiVendorTemplate | undefined {
  const account = AI_ACCOUNT_PROVIDER_TEMPLATES.find((template) => template.vendor === vendor);
  if (!account) return getBrandTemplate(vendor);
  const { chatPath: _chat, modelsPath: _models, ...template } = account;
  const { baseUrl, chatCompletionsUrl, modelsUrl } = resolveAccountProviderEndpoints(account);
  return {
    ...template,
    dnsPolicy: 'system',
    officialBaseUrl: baseUrl,
    officialChatCompletionsUrl: chatCompletionsUrl,
    officialModelsUrl: modelsUrl,
    modelsAuth: 'bearer',
  };
}

/** Finds exactly this model: one whose name only begins alike may be able to do less. */
export function getModelTemplate(vendor: string, model: string): AiModelTemplate | undefined {
  const isMeant = (template: AiModelTemplate) => template.vendor === vendor && template.model === model;
  return AI_MODEL_TEMPLATES.find(isMeant) ?? AI_COMPATIBLE_MODEL_TEMPLATES.find(isMeant);
}

/**
 * Finds what is known of a model, or of the one that it is a variant of. A gateway has models of other
 * vendors, too, but those of its own vendor come first.
 */
export function findModelTemplate(vendor: string, model: string): AiModelTemplate | undefined {
  const exact = getModelTemplate(vendor, model);
  if (exact) return exact;
  const all = [...AI_MODEL_TEMPLATES, ...AI_COMPATIBLE_MODEL_TEMPLATES];
  for (const known of [all.filter((template) => template.vendor === vendor), all]) {
    const names = known.map((template) => template.model);
    const family = familyIn(names, model);
    if (family) return known[names.indexOf(family)];
  }
  return undefined;
}

/** The protocol that the agent speaks with a vendor; undefined if it can't work with the vendor's models. */
export const getAgentAdapterForProvider = (vendor: string): AiAgentAdapter | undefined =>
  getVendorTemplate(vendor)?.agentAdapter;

/**
 * Completes a row of an earlier version: whatever belongs to the vendor comes from its template, and the rest
 * is the person's. Other rows are given back as they are.
 */
export function withBuiltinProviderTemplate(provider: AiProviderRow): AiProviderRow {
  const template = provider.builtin === 1 ? getVendorTemplate(provider.vendor) : undefined;
  if (!template) return provider;
  const { name, description, adapter, endpointMode } = template;
  const merged: AiProviderRow = {
    ...provider,
    ...{ name, description, adapter, remark: description },
    source: 'official',
    relayTemplateId: '',
    protocol: getProtocolForAdapter(adapter),
    supportedModels: '',
    deletable: 0,
  };
  if (provider.endpointSource === 'custom') return merged;
  return {
    ...merged,
    endpointMode,
    baseUrl: resolveVendorBaseUrl(template, provider.endpointOptionId),
    fullUrl: Number(endpointMode === 'full_url'),
    chatCompletionsUrl: template.officialChatCompletionsUrl ?? '',
    modelsUrl: template.officialModelsUrl ?? '',
  };
}
