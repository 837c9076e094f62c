import type {
  AiModelCandidate,
  AiModelPick,
  AiProviderFields,
  AiProviderView,
  AiTemplates,
} from '../../types/ai_provider';

/** A vendor with the models that the program knows of it. */
export type VendorOffer = AiTemplates['providers'][number];

/** What a person enters of a provider. The rest follows from its vendor, or stays as it is saved. */
export interface ProviderForm {
  name: string;
  icon: string;
  /** Empty keeps the saved one. */
  apiKey: string;
  apiUrl: string;
  /** The agent begins with this one. */
  model: string;
  /** Those of a gateway that are to be used; of a vendor's own, all that the program knows are. */
  models: string[];
  proxyType: number;
  proxyId: string;
}

/** Most vendors have a root address, from which the others follow; some have one whole address. */
function officialUrl({ endpointMode, officialBaseUrl, officialChatCompletionsUrl }: VendorOffer): string {
  return (endpointMode === 'full_url' && officialChatCompletionsUrl) || officialBaseUrl;
}

/** Every address at which the vendor itself answers, the usual one first. */
export function officialUrls(vendor: VendorOffer): string[] {
  const others = vendor.officialBaseUrlOptions ?? [];
  return [...new Set([officialUrl(vendor), ...others.map(({ baseUrl }) => baseUrl)])];
}

export function newForm(vendor: VendorOffer): ProviderForm {
  return {
    name: vendor.name,
    icon: '',
    apiKey: '',
    apiUrl: officialUrl(vendor),
    model: vendor.models[0]?.model ?? '',
    models: [],
    proxyType: 0,
    proxyId: '',
  };
}

/** Whether somebody else than the vendor answers at the address: only they know which models they have. */
export function isGateway(
  { apiUrl }: ProviderForm,
  vendor: VendorOffer,
  provider: AiProviderView | undefined,
): boolean {
  return provider?.source === 'relay' || !officialUrls(vendor).some((url) => isSameUrl(url, apiUrl));
}

/** The models that the agent may begin with. Many gateways have those of the vendor whose way to talk they know. */
export function choicesOf(
  form: ProviderForm,
  vendor: VendorOffer,
  provider: AiProviderView | undefined,
): { model: string; name: string }[] {
  const saved = provider?.models ?? [];
  const known = [...saved, ...vendor.models.filter(({ model }) => !saved.some((one) => one.model === model))];
  if (form.models.length === 0 || !isGateway(form, vendor, provider)) return known;
  return form.models.map((model) => known.find((one) => one.model === model) ?? { model, name: model });
}

/** What is to be switched on: a choice that was made stays, and grows by the one that the agent begins with. */
export function picksOf(
  form: ProviderForm,
  vendor: VendorOffer,
  provider: AiProviderView | undefined,
): { model: string }[] {
  const before = provider?.models.map(({ model }) => model) ?? [];
  const isNew = before.length === 0;
  const own = isNew ? vendor.models.map(({ model }) => model) : before;
  const models = isGateway(form, vendor, provider) ? form.models : own;
  return [...new Set([...models, form.model])].map((model) => ({ model }));
}

/** Names of models that answer no question. */
const OTHER_USE = /embed|rerank|moderation|whisper|tts|speech|image|dall-e|ocr/i;

/**
 * The picks with what the provider itself says of its models. Of a gateway for which nobody has chosen any, the program
 * has only guessed the first one, so that has to be among its own.
 */
export function picksAmong(
  offered: readonly AiModelCandidate[],
  { models, model, isGuessed }: { models: AiModelPick[]; model: string; isGuessed?: boolean },
): { models: AiModelPick[]; model: string } {
  const isOffered = offered.some((one) => one.model === model);
  const own = offered.find((one) => !OTHER_USE.test(one.model)) ?? offered[0];
  if (isGuessed && !isOffered && own) return { models: [own], model: own.model };
  const sizesOf = ({ model: name }: AiModelPick) => {
    const { contextWindow, maxOutputTokens } = offered.find((one) => one.model === name) ?? {};
    return { ...(contextWindow && { contextWindow }), ...(maxOutputTokens && { maxOutputTokens }) };
  };
  return { models: models.map((one) => ({ ...one, ...sizesOf(one) })), model };
}

export function formOf(provider: AiProviderView, { models }: VendorOffer): ProviderForm {
  const { name, icon, endpointMode, baseUrl, chatCompletionsUrl, proxyType, proxyId } = provider;
  const current = provider.models.find(({ id }) => id === provider.defaultModelId)?.model;
  return {
    ...{ name, icon, proxyType, proxyId },
    apiKey: '',
    apiUrl: endpointMode === 'full_url' ? chatCompletionsUrl : baseUrl,
    model: current ?? models[0]?.model ?? '',
    models: provider.models.map(({ model }) => model),
  };
}

/** Of a saved provider only what the person has changed: a sync may have brought another name or address meanwhile. */
export function fieldsOf(form: ProviderForm, vendor: VendorOffer, saved?: AiProviderView): AiProviderFields {
  const { name, icon, apiKey, apiUrl, proxyType, proxyId } = form;
  const before = saved && formOf(saved, vendor);
  const shown = { ...(name !== before?.name && { name }), ...(icon !== before?.icon && { icon }) };
  const access = ['apiKey', 'apiUrl', 'proxyType', 'proxyId'] as const;
  if (access.every((field) => form[field] === before?.[field])) return shown;
  const { endpointMode } = saved ?? vendor;
  const isFull = endpointMode === 'full_url';
  const isOfficial = saved?.source !== 'relay' && isSameUrl(apiUrl, officialUrl(vendor));
  return {
    ...{ ...shown, vendor: vendor.vendor, apiKey, endpointMode, proxyType, proxyId },
    baseUrl: isFull ? '' : apiUrl,
    chatCompletionsUrl: isFull ? apiUrl : '',
    // An empty one follows from the address.
    modelsUrl: (isOfficial && vendor.officialModelsUrl) || '',
  };
}

const isSameUrl = (one: string, other: string) => one.replace(/\/+$/, '') === other.replace(/\/+$/, '');
