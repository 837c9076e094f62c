import type {
  AiModelCandidate,
  AiModelPick,
  AiProviderFields,
  AiProviderView,
  AiTemplates,
} from '../../types/ai_provider';

/** A vendor with the models that the program knows. */
export type VendorOffer = AiTemplates['providers'][number];

/**
 * The fields of a provider that a person fills in. All others follow from the vendor, or stay as they are
 * saved.
 */
export interface ProviderForm {
  name: string;
  icon: string;
  /** The API key. If it is empty, the saved one stays. */
  apiKey: string;
  apiUrl: string;
  /** The model that the agent uses first. */
  model: string;
  /** The chosen models of a gateway. For a vendor itself, all models that the program knows are used. */
  models: string[];
  proxyType: number;
  proxyId: string;
}

/**
 * The vendor's usual address. Mostly that is a root from which other addresses follow, and for some vendors a
 * single full address.
 */
function officialUrl({ endpointMode, officialBaseUrl, officialChatCompletionsUrl }: VendorOffer): string {
  return (endpointMode === 'full_url' && officialChatCompletionsUrl) || officialBaseUrl;
}

/** All addresses at which the vendor itself answers, the usual one first. */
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

/** Whether the address belongs to somebody other than the vendor. Only they know which models they have. */
export function isGateway(
  { apiUrl }: ProviderForm,
  vendor: VendorOffer,
  provider: AiProviderView | undefined,
): boolean {
  return provider?.source === 'relay' || !officialUrls(vendor).some((url) => isSameUrl(url, apiUrl));
}

/**
 * The models that the agent may use first. Many gateways also have those of the vendor whose API they offer.
 */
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

/** The models to switch on: those that were chosen before, and the one that the agent uses first. */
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

/** Parts of the names of models that can't answer questions. */
const OTHER_USE = /embed|rerank|moderation|whisper|tts|speech|image|dall-e|ocr/i;

/**
 * The chosen models with what the provider says about them. If nobody has chosen any for a gateway, the first
 * model was only guessed, and is replaced by one that the gateway has.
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

/**
 * The fields to save. For a saved provider, these are only the ones that the person has changed, since a sync
 * may have changed the name or address meanwhile.
 */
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
    // If this is empty, the address for the list of models follows from the base address.
    modelsUrl: (isOfficial && vendor.officialModelsUrl) || '',
  };
}

const isSameUrl = (one: string, other: string) => one.replace(/\/+$/, '') === other.replace(/\/+$/, '');
