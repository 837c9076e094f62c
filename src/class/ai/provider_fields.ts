/** Turns what a form, or another device, says of a provider into the row that is saved. */
import { Refusal } from '../../common/errors';
import { say, sayNames } from '../../common/say';
import {
  AI_ADAPTERS,
  AI_ENDPOINT_MODES,
  AI_ENDPOINT_SOURCES,
  AI_PROVIDER_SOURCES,
  type AiEndpointSource,
  type AiProviderFields,
  type AiProviderRow,
  type AiProviderSource,
  type AiRelayTemplate,
  type AiVendorTemplate,
} from '../../types/ai_provider';
import type { Transaction } from '../database/open';
import { parseJson } from '../parse_json';
import { getApiKeyPreview, getProtocolForAdapter, resolveProviderCapabilities } from './capabilities';
import { resolveAiEndpoint, resolveVendorBaseUrl } from './endpoints';
import { parseStringArray } from './lists';
import { findAiProxy } from './network';
import { getBrandTemplate } from './templates';
import { AI_RELAY_TEMPLATES, AI_VENDORS, isAccountProviderVendor } from './vendor_catalogue';

/** The longest icon, in characters: it travels to other devices with the record. */
const LONGEST_ICON = 256 * 1024;
const ICON = new RegExp(
  `^(builtin:(${AI_VENDORS.join('|')})|data:image/(png|jpeg|webp);base64,[A-Za-z0-9+/]+={0,2})$`,
);

type Kept = 'id' | 'createdTime' | 'updatedTime' | 'builtin' | 'deletable' | 'sort';
export type FilledProvider = Omit<AiProviderRow, Kept>;

interface Form {
  fields: AiProviderFields;
  /** Missing for a new provider. */
  saved: AiProviderRow | undefined;
  template: AiVendorTemplate;
}

/**
 * Checks all fields and gives the row, without saving it. With `restore` the fields are a record of another
 * device.
 */
export function fillProvider(
  tx: Transaction,
  fields: AiProviderFields,
  saved: AiProviderRow | undefined,
  restore: boolean,
): FilledProvider {
  const template = requireVendor(fields.vendor ?? '');
  const form = { fields, saved, template };
  const source = oneOf(
    AI_PROVIDER_SOURCES,
    fields.source || saved?.source || 'official',
    say('AI_SOURCE_INVALID'),
  );
  const relay = source === 'relay' ? requireRelay(form) : undefined;
  const name = fields.name?.trim() || saved?.name || (source === 'official' ? template.name : '');
  if (!name) throw new Refusal(say('AI_SERVICE_NAME_MISSING'));
  const adapter = oneOf(AI_ADAPTERS, fields.adapter || template.adapter, say('AI_ADAPTER_INVALID'));
  const endpointMode = oneOf(
    AI_ENDPOINT_MODES,
    fields.endpointMode || saved?.endpointMode || template.endpointMode,
    say('AI_ADDRESS_MODE_INVALID'),
  );
  const addresses = chooseAddresses(form, source, endpointMode === 'full_url', restore);
  requireJson(fields.extraHeaders, 'extraHeaders');
  requireJson(fields.extraBody, 'extraBody');
  const icon = requireIcon(fields.icon === undefined ? (saved?.icon ?? '') : (fields.icon ?? '').trim());
  const proxy = chooseProxy(tx, form, restore);
  const { authMode, kind, managementPolicy, modelMode } = resolveProviderCapabilities({
    vendor: template.vendor,
    kind: relay ? 'custom' : 'brand',
  });
  const filled: FilledProvider = {
    vendor: template.vendor,
    name,
    description:
      fields.description ??
      (saved?.description || fields.remark || relay?.description || template.description),
    icon,
    source,
    relayTemplateId: relay?.id ?? '',
    adapter,
    endpointMode,
    protocol: fields.protocol ?? getProtocolForAdapter(adapter),
    ...addresses,
    supportedModels: relay
      ? JSON.stringify(parseStringArray(fields.supportedModels ?? saved?.supportedModels))
      : '',
    defaultModelId: (restore ? fields.defaultModelId?.trim() : undefined) ?? saved?.defaultModelId ?? '',
    ...{ authMode, kind, managementPolicy, modelMode },
    enabled: fields.enabled ?? saved?.enabled ?? 0,
    remark: fields.remark ?? saved?.remark ?? '',
    organization: fields.organization ?? saved?.organization ?? '',
    project: fields.project ?? saved?.project ?? '',
    extraHeaders: fields.extraHeaders ?? saved?.extraHeaders ?? '',
    extraBody: fields.extraBody ?? saved?.extraBody ?? '',
    ...proxy,
    ...chooseKey(form, restore),
  };
  if (!filled.apiKey) throw new Refusal(say('AI_KEY_MISSING'));
  if (filled.enabled === 1) requireComplete(filled);
  return filled;
}

/**
 * The same for a saved provider. Its vendor may change, but a gateway stays a gateway, and a vendor's own
 * service stays one.
 */
export function fillChange(
  tx: Transaction,
  saved: AiProviderRow,
  given: AiProviderFields,
  restore = false,
): FilledProvider {
  const vendor = given.vendor || saved.vendor;
  if (vendor !== saved.vendor) assertVendorChangeSnapshot(given);
  if (restore) return fillProvider(tx, { ...given, enabled: saved.enabled }, saved, restore);
  const { relayTemplateId } = saved;
  const source: AiProviderSource = saved.source === 'relay' ? 'relay' : 'official';
  return fillProvider(tx, { ...given, vendor, source, relayTemplateId }, saved, false);
}

/** Throws if something is missing that a provider needs before it can be the current one. */
export function requireComplete(provider: FilledProvider): void {
  const needsKey = resolveProviderCapabilities(provider).authMode === 'api_key';
  const missing: string[] = [];
  if (needsKey && !provider.apiKey) missing.push('API Key');
  if (provider.fullUrl === 1 && !provider.chatCompletionsUrl) missing.push(say('AI_ADDRESS'));
  if (provider.fullUrl !== 1 && !provider.baseUrl) missing.push('Base URL');
  if (missing.length === 0) return;
  if (missing.join() === 'API Key') {
    throw new Refusal(say('AI_ENABLE_NEEDS_KEY'));
  }
  throw new Refusal(say('AI_ENABLE_NEEDS_FIELDS', { fields: sayNames(missing) }));
}

/**
 * Requires a new key and new addresses when the vendor changes: nothing of the old vendor may go to the new
 * one, least of all its key.
 */
function assertVendorChangeSnapshot(fields: AiProviderFields): void {
  if (!fields.apiKey?.trim()) throw new Refusal(say('AI_VENDOR_NEEDS_NEW_KEY'));
  const { adapter, endpointMode, protocol, modelsUrl } = fields;
  const address = endpointMode === 'full_url' ? fields.chatCompletionsUrl : fields.baseUrl;
  if (!adapter || !endpointMode || ![protocol, address, modelsUrl].every((text) => text?.trim())) {
    throw new Refusal(say('AI_VENDOR_NEEDS_ADDRESSES'));
  }
  if (protocol !== getProtocolForAdapter(adapter)) throw new Refusal(say('AI_ADAPTER_MISMATCH'));
}

function requireVendor(vendor: string): AiVendorTemplate {
  if (isAccountProviderVendor(vendor)) {
    throw new Refusal(say('AI_SYSTEM_PROVIDER'));
  }
  const template = getBrandTemplate(vendor);
  if (!template) throw new Refusal(say('AI_PROVIDER_KIND_INVALID'));
  return template;
}

function oneOf<T>(allowed: readonly T[], value: T, refusal: string): T {
  if (!allowed.includes(value)) throw new Refusal(refusal);
  return value;
}

function requireRelay({ fields, saved, template }: Form): AiRelayTemplate {
  const wanted = fields.relayTemplateId ?? saved?.relayTemplateId ?? '';
  if (!wanted) throw new Refusal(say('AI_RELAY_TEMPLATE_MISSING'));
  const relay = AI_RELAY_TEMPLATES.find(({ id }) => id === wanted);
  if (!relay) throw new Refusal(say('AI_RELAY_TEMPLATE_GONE'));
  if (!relay.vendors.some(({ vendor }) => vendor === template.vendor)) {
    throw new Refusal(say('AI_RELAY_UNSUPPORTED'));
  }
  return relay;
}

type Addresses = Pick<
  AiProviderRow,
  'baseUrl' | 'fullUrl' | 'chatCompletionsUrl' | 'modelsUrl' | 'endpointSource' | 'endpointOptionId'
>;

/**
 * Chooses between the vendor's own addresses and the person's. An address that is entered is always the
 * person's, even an empty one. A field that is missing keeps what is saved.
 */
function chooseAddresses(form: Form, source: string, isFull: boolean, restore: boolean): Addresses {
  const { fields, saved, template } = form;
  const endpointSource = fields.endpointSource === undefined ? undefined : requireEndpointSource(fields);
  // The records of another device name the vendor's own address, too, which nobody has entered.
  const isGiven = (isFull ? fields.chatCompletionsUrl : fields.baseUrl) !== undefined;
  const isEntered = isGiven && !(restore && endpointSource === 'preset');
  const wantsPreset = endpointSource ? endpointSource === 'preset' : !!fields.endpointOptionId?.trim();
  const returnsToPreset = source === 'official' && !isEntered && wantsPreset;
  const isSavedCustom = (endpointSource ?? saved?.endpointSource) === 'custom';
  const isCustom = source === 'relay' || isEntered || (!returnsToPreset && isSavedCustom);
  const endpointOptionId = isCustom ? '' : chooseOption(form);

  const choose = (entered: string | null | undefined, kept: string | undefined, official: string) => {
    if (entered !== undefined) return (entered ?? '').trim();
    return ((!returnsToPreset && kept) || official).trim();
  };
  const official = template.officialChatCompletionsUrl ?? '';
  const baseUrl = choose(fields.baseUrl, saved?.baseUrl, resolveVendorBaseUrl(template, endpointOptionId));
  const chatUrl = choose(fields.chatCompletionsUrl, saved?.chatCompletionsUrl, official);
  const reference = isFull ? chatUrl : baseUrl;

  const enteredModelsUrl = fields.modelsUrl?.trim();
  if (enteredModelsUrl && !isSameOrigin(enteredModelsUrl, reference)) {
    throw new Refusal(say('AI_LIST_ADDRESS_INVALID'));
  }
  const modelsUrl = isCustom
    ? resolveCustomModelsUrl(reference, fields.modelsUrl === undefined ? saved?.modelsUrl : enteredModelsUrl)
    : choose(undefined, saved?.modelsUrl, template.officialModelsUrl ?? '') ||
      resolveAiEndpoint(reference, 'models');
  requireWebAddress(reference);
  return {
    baseUrl,
    fullUrl: Number(isFull),
    chatCompletionsUrl: isFull ? chatUrl : '',
    modelsUrl,
    endpointSource: isCustom ? 'custom' : 'preset',
    endpointOptionId,
  };
}

function requireEndpointSource({ endpointSource }: AiProviderFields): AiEndpointSource {
  const given = (endpointSource ?? '').trim() as AiEndpointSource;
  return oneOf(AI_ENDPOINT_SOURCES, given, say('AI_ADDRESS_SOURCE_INVALID'));
}

function chooseOption({ fields, saved, template }: Form): string {
  const wanted = (fields.endpointOptionId ?? saved?.endpointOptionId ?? '').trim();
  return template.officialBaseUrlOptions?.some(({ id }) => id === wanted) ? wanted : '';
}

/**
 * The address of the list must have the same origin: at another one, the key would go to a second service.
 */
function resolveCustomModelsUrl(reference: string, requested = ''): string {
  return isSameOrigin(requested, reference) ? requested.trim() : resolveAiEndpoint(reference, 'models');
}

const isSameOrigin = (one: string, other: string) =>
  URL.canParse(one) && URL.canParse(other) && new URL(one).origin === new URL(other).origin;

function requireWebAddress(address: string): void {
  if (!address) throw new Refusal(say('AI_ADDRESS_MISSING'));
  if (!URL.canParse(address) || !/^https?:$/.test(new URL(address).protocol)) {
    throw new Refusal(say('AI_ADDRESS_INVALID'));
  }
}

function requireJson(text: string | null | undefined, name: string): void {
  if (text && parseJson(text) === undefined) throw new Refusal(say('AI_FIELD_NOT_JSON', { name }));
}

function requireIcon(icon: string): string {
  if (icon.length > LONGEST_ICON) throw new Refusal(say('AI_ICON_TOO_LARGE'));
  if (icon && !ICON.test(icon)) throw new Refusal(say('AI_ICON_INVALID'));
  return icon;
}

/**
 * A proxy that another device names may have been deleted since. The provider then waits for another choice.
 */
function chooseProxy(tx: Transaction, { fields, saved }: Form, restore: boolean) {
  const proxyType = fields.proxyType ?? saved?.proxyType ?? 0;
  const proxyId = fields.proxyId ?? saved?.proxyId ?? '';
  if (!restore || proxyType !== 1) findAiProxy(tx, proxyType, proxyId);
  return proxyType === 1 ? { proxyType, proxyId } : { proxyType: 0, proxyId: '' };
}

/** The key can be replaced, but never taken away. */
function chooseKey({ fields, saved }: Form, restore: boolean) {
  const given = (fields.apiKey ?? '').trim();
  const kept = saved?.apiKeyPreview ?? '';
  if (!given) return { apiKey: saved?.apiKey ?? '', apiKeyPreview: kept };
  return {
    apiKey: given,
    apiKeyPreview: (restore ? fields.apiKeyPreview : undefined) ?? getApiKeyPreview(given),
  };
}
