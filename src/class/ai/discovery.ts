/** Finds out which models a provider has. */
import { requireHandle } from '../../common/common';
import { say } from '../../common/say';
import { isPlainRecord } from '../../rules/records';
import type {
  AiListRefusal,
  AiModelCandidate,
  AiModelDiscovery,
  AiProviderFields,
  AiVendorTemplate,
} from '../../types/ai_provider';
import { AiClient, type AiRequest } from './client';
import { resolveAiEndpoint } from './endpoints';
import { parseStringArray } from './lists';
import { type NormalizedAiError, normalizeAiError, safeProviderUrl, withoutSecret } from './provider_error';
import { type FilledProvider, fillChange, fillProvider } from './provider_fields';
import { getModelRetirementMessage } from './retirement';
import { readProvider } from './saved_rows';
import { getModelTemplate, getVendorTemplate, modelsOf } from './templates';
import { migrateLegacyProviders } from './upkeep';

/**
 * Holds for one try. The second try gets a limit of its own, so a discovery can take about twice
 * as long.
 */
export const AI_MODEL_DISCOVERY_TIMEOUT_MS = 30_000;

/** After these errors the next try may well succeed. */
const TRANSIENT_CODES = [
  ...['ECONNABORTED', 'ETIMEDOUT', 'ECONNRESET', 'EHOSTUNREACH', 'ENETUNREACH', 'EPIPE'],
  ...['EAI_AGAIN', 'ENODATA'],
];

/**
 * Proposes models and saves none: the provider's own list, or the built-in ones if that can't be had. With
 * `fields` it asks as if these were saved already, so that a wrong key never replaces one that works. A new
 * provider has no id yet.
 */
export async function discoverModels(
  providerId: string,
  fields?: AiProviderFields,
): Promise<AiModelDiscovery> {
  // Has to come before the provider is read, so that the migrated data is what gets read.
  migrateLegacyProviders();
  const provider = asIfSaved(providerId, fields);
  const url = provider.modelsUrl.trim() || resolveAiEndpoint(provider.baseUrl, 'models');
  const key = provider.apiKey;
  // Worked out ahead, as each way out without a usable remote list returns it.
  const fallback = { models: fallbackCandidates(provider), source: 'fallback', fetched: false } as const;
  // Nothing is sent without an address or a key. The result then has no `fetchError`, which sets
  // it apart from a try that failed.
  if (!url || !key) return fallback;
  const started = Date.now();
  // The key is masked in the address before it is logged, as a person may have put it there.
  const log = (event: string, details: Partial<NormalizedAiError>) => {
    const { name, vendor, source } = provider;
    const elapsedMs = Date.now() - started;
    console.warn(`[AI_MODEL] discovery ${event}`, {
      ...{ name, vendor, source, url: safeProviderUrl(withoutSecret(url, key)) },
      ...{ ...details, elapsedMs },
    });
  };
  try {
    const items = await fetchModelList(
      provider,
      { url, headers: headersFor(provider, key), secret: key },
      log,
    );
    // Thrown rather than returned, so that an empty list is logged and classified in the same
    // place as the other failures.
    if (items.length === 0) throw new EmptyListError(say('AI_NO_MODELS'));
    const models = mapDiscoveredModels(provider.vendor, items).filter(
      ({ model }) => !getModelRetirementMessage(provider, model),
    );
    // The service did answer, but every model it named is retired. This returns directly, so no
    // failure is logged.
    if (models.length === 0)
      return { ...fallback, fetchError: say('AI_NO_USABLE_MODELS'), refusal: 'empty', said: '' };
    const verifiedCount = models.filter(({ capabilitySource }) => capabilitySource === 'remote').length;
    const unverifiedCount = models.length - verifiedCount;
    return { models, source: 'remote', fetched: true, filtered: 0, verifiedCount, unverifiedCount };
  } catch (error) {
    const { status, code, type, message, providerMessage } = normalizeAiError(error);
    log('failed', { status, code, type, message, providerMessage });
    return { ...fallback, fetchError: message, refusal: refusalOf(error, status), said: providerMessage };
  }
}

/**
 * Without `fields` the saved provider is used as it is. With an id they are laid over the saved
 * one, and with an empty id they make up a new provider.
 */
function asIfSaved(id: string, fields: AiProviderFields | undefined): FilledProvider {
  const database = requireHandle('dataSource');
  if (!fields) return readProvider(database, id);
  return id
    ? fillChange(database, readProvider(database, id), fields)
    : fillProvider(database, fields, undefined, false);
}

class EmptyListError extends Error {}

const REFUSALS: Record<number, AiListRefusal> = { 401: 'key', 404: 'address', 405: 'address' };

function refusalOf(error: unknown, status: number): AiListRefusal {
  // Asked before the status, since an empty list carries no HTTP status and could otherwise pass
  // for an unreachable service.
  if (error instanceof EmptyListError) return 'empty';
  if (status === 0) return 'unreachable';
  // A 401 gives `key`, for example, while a 429 isn't in the table and gives `other`.
  return REFUSALS[status] ?? 'other';
}

async function fetchModelList(
  provider: FilledProvider,
  request: AiRequest,
  log: (event: string, details: Partial<NormalizedAiError>) => void,
): Promise<unknown[]> {
  const client = new AiClient(provider);
  // Makes a new signal on each call. One that has fired stays fired, so a second try with the same
  // signal would fail at once.
  const read = () => client.read({ ...request, signal: AbortSignal.timeout(AI_MODEL_DISCOVERY_TIMEOUT_MS) });
  try {
    // There is one more try at most: the second `read` has no handler, so its error goes to the
    // caller in place of the first one.
    const answer = await read().catch((error) => {
      const { code } = normalizeAiError(error);
      if (!TRANSIENT_CODES.includes(code.toUpperCase())) throw error;
      log('retry', { code });
      return read();
    });
    // Takes the list from `data`, from `models`, or from an answer that is itself an array.
    // Anything else, such as the text of a web page or a `data` that is a single object, becomes
    // an empty list.
    const { data, models } = isPlainRecord(answer) ? answer : {};
    const items = data ?? models ?? answer;
    return Array.isArray(items) ? items : [];
  } finally {
    // The client lives for this one list, so its connections are ended after a failure too.
    await client.close();
  }
}

const AUTH_HEADERS: Record<AiVendorTemplate['modelsAuth'], (key: string) => Record<string, string>> = {
  bearer: (key) => ({ authorization: `Bearer ${key}` }),
  'x-api-key': (key) => ({ 'x-api-key': key, 'anthropic-version': '2023-06-01' }),
  'x-goog-api-key': (key) => ({ 'x-goog-api-key': key }),
};

/** A gateway takes the key in the same way as the vendor that it relays to. */
const headersFor = ({ vendor }: FilledProvider, key: string) =>
  AUTH_HEADERS[getVendorTemplate(vendor)?.modelsAuth ?? 'bearer'](key);

/**
 * The models that are proposed without the provider's list. For a gateway, the person may have named them;
 * those that the agent can't work with are left out.
 */
function fallbackCandidates({ vendor, supportedModels }: FilledProvider): AiModelCandidate[] {
  const known = modelsOf(vendor);
  const configured = parseStringArray(supportedModels);
  const models = configured.flatMap((id) => known.find(({ model }) => model === id) ?? []);
  // Depends on what was configured, not on what was recognised. If none of the configured names is
  // known, the result is empty and not the whole built-in list.
  return (configured.length > 0 ? models : known).map(({ name, model }) => ({
    ...{ name, model },
    capabilitySource: 'fallback',
  }));
}

/** A provider's list as candidates: the models that the program knows first, in its own order. */
export function mapDiscoveredModels(vendor: string, remoteModels: unknown[]): AiModelCandidate[] {
  const order = modelsOf(vendor).map(({ model }) => model);
  // Unknown models all get the place after the last known one. As the sort is stable, they keep
  // the order in which the provider listed them.
  const place = ({ model }: AiModelCandidate) =>
    order.includes(model) ? order.indexOf(model) : order.length;
  const found = new Map<string, AiModelCandidate>();
  for (const entry of remoteModels.filter(isPlainRecord)) {
    // An empty `id` falls through to `name`. `models/gemini-2.5-pro` becomes `gemini-2.5-pro`, the
    // form in which templates are looked up, and an entry with neither field gives an empty string
    // and is skipped.
    const model = String(entry.id || entry.name || '')
      .replace(/^models\//, '')
      .trim();
    // The first entry of a repeated id wins, including its sizes.
    if (!model || found.has(model)) continue;
    const template = getModelTemplate(vendor, model);
    // The built-in name goes before whatever the provider calls the model.
    const name = template?.name ?? String(entry.display_name || entry.displayName || model);
    const capabilitySource = template ? 'remote' : 'remote_unverified';
    found.set(model, { name, model, capabilitySource, ...sizesOf(entry) });
  }
  return [...found.values()].toSorted((one, other) => place(one) - place(other));
}

/** The size of a model has another name with every service. */
const WINDOW_FIELDS = [
  ...['max_input_tokens', 'inputTokenLimit', 'context_length', 'context_window', 'max_model_len'],
  ...['max_context_length', 'n_ctx', 'n_ctx_train'],
];
const OUTPUT_FIELDS = ['max_output_tokens', 'outputTokenLimit', 'max_completion_tokens', 'max_tokens'];

function sizesOf(
  entry: Record<string, unknown>,
): Pick<AiModelCandidate, 'contextWindow' | 'maxOutputTokens'> {
  // The entry itself comes first, so a size found there under any of the names wins over one in a
  // nested record.
  const records = [entry, entry.top_provider, entry.meta, entry.limits].filter(isPlainRecord);
  // A missing field becomes `NaN` and fails the comparison, as does a zero. With `context_length:
  // 0` in the entry and 128000 in its `top_provider`, the result is 128000. A number written as
  // text counts too.
  const firstOf = (fields: string[]) =>
    records.flatMap((record) => fields.map((field) => Number(record[field]))).find((size) => size > 0);
  const contextWindow = firstOf(WINDOW_FIELDS);
  const maxOutputTokens = firstOf(OUTPUT_FIELDS);
  // A size that wasn't found leaves its key out altogether, rather than setting it to `undefined`.
  return { ...(contextWindow && { contextWindow }), ...(maxOutputTokens && { maxOutputTokens }) };
}
