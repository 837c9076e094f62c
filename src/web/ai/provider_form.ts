import type { AiProviderFields, AiProviderView, AiTemplates } from '../../types/ai_provider';

/** A vendor with the models that the program knows of it. */
export type VendorOffer = AiTemplates['providers'][number];

/** What a person enters of a provider. The rest follows from its vendor, or stays as it is saved. */
export interface ProviderForm {
  name: string;
  icon: string;
  /** Empty keeps the saved one. */
  apiKey: string;
  apiUrl: string;
  /** The agent begins with this one of the vendor's models. */
  model: string;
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
    proxyType: 0,
    proxyId: '',
  };
}

export function formOf(provider: AiProviderView, { models }: VendorOffer): ProviderForm {
  const { name, icon, endpointMode, baseUrl, chatCompletionsUrl, proxyType, proxyId } = provider;
  const current = provider.models.find(({ id }) => id === provider.defaultModelId)?.model;
  return {
    ...{ name, icon, proxyType, proxyId },
    apiKey: '',
    apiUrl: endpointMode === 'full_url' ? chatCompletionsUrl : baseUrl,
    model: (models.find(({ model }) => model === current) ?? models[0])?.model ?? '',
  };
}

export function fieldsOf(
  { name, icon, apiKey, apiUrl, proxyType, proxyId }: ProviderForm,
  vendor: VendorOffer,
  saved?: AiProviderView,
): AiProviderFields {
  const { endpointMode } = saved ?? vendor;
  const isFull = endpointMode === 'full_url';
  const isOfficial = saved?.source !== 'relay' && isSameUrl(apiUrl, officialUrl(vendor));
  return {
    ...{ vendor: vendor.vendor, name, icon, apiKey, endpointMode, proxyType, proxyId },
    baseUrl: isFull ? '' : apiUrl,
    chatCompletionsUrl: isFull ? apiUrl : '',
    // An empty one follows from the address.
    modelsUrl: (isOfficial && vendor.officialModelsUrl) || '',
  };
}

const isSameUrl = (one: string, other: string) => one.replace(/\/+$/, '') === other.replace(/\/+$/, '');
