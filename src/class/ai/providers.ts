import { setTimeout as wait } from 'node:timers/promises';
import { eq, inArray } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { AiModelEntity, AiProviderEntity } from '../../entity/ai_provider';
import type { AiModelRecord, AiProviderFields, AiProviderRow, AiProviderView } from '../../types/ai_provider';
import { addQueue, queueDeletions } from '../cloud/queue';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import { syncAccountProviderModels } from './account_model';
import { getApiKeyPreview, resolveProviderCapabilities } from './capabilities';
import { fillChange, fillProvider, requireComplete } from './provider_fields';
import {
  allProviders,
  assertMutable,
  isSystemLocked,
  modelsOfProvider,
  nextProviderSort,
  queueModel,
  queueProvider,
  readProvider,
  stopOthers,
} from './saved_rows';
import { migrateLegacyProviders } from './upkeep';

/**
 * How long to wait for the model of the account's service. If it comes later, it is found at the next look.
 */
const MODEL_PATIENCE_MS = 2000;

/** A provider as the page may see it: the key stays here, and only its ends show which one it is. */
function viewOf(provider: AiProviderRow, models: AiModelRecord[] = []): AiProviderView {
  const { apiKey, apiKeyPreview } = provider;
  return {
    ...provider,
    ...resolveProviderCapabilities(provider),
    apiKey: '',
    apiKeyPreview: apiKeyPreview || getApiKeyPreview(apiKey),
    models,
  };
}

/**
 * Adds a provider. A record from another device comes with its id, and replaces a saved provider that has the
 * same one.
 */
export function addProvider(fields: AiProviderFields, givenId?: string, restore = false): AiProviderView {
  migrateLegacyProviders();
  return requireHandle('dataSource').transaction((tx) => {
    const provider = fillProvider(tx, fields, undefined, restore);
    const id = givenId || newId();
    const replaced = findRow(tx, AiProviderEntity, id);
    const sort = replaced?.sort ?? nextProviderSort(tx);
    const enabled = restore ? (replaced?.enabled ?? 0) : provider.enabled;
    if (enabled === 1) stopOthers(tx, id);
    saveRow(tx, AiProviderEntity, { ...provider, id, sort, enabled });
    if (!restore) queueProvider(tx, id);
    return viewOf(readProvider(tx, id));
  });
}

export function updateProvider(id: string, given: AiProviderFields, restore = false): AiProviderView {
  migrateLegacyProviders();
  return requireHandle('dataSource').transaction((tx) => {
    const saved = readProvider(tx, id);
    assertMutable(saved, say('AI_ACTION_CHANGE'));
    const provider = fillChange(tx, saved, given, restore);
    if (provider.enabled === 1) stopOthers(tx, id);
    updateRow(tx, AiProviderEntity, id, provider);
    if (provider.vendor !== saved.vendor) giveModelsTo(tx, id, provider.vendor, restore);
    if (!restore) queueProvider(tx, id, saved);
    return viewOf(readProvider(tx, id));
  });
}

/**
 * Hands the models of a provider over to its new vendor. The person picks among that vendor's models; what
 * was picked on another device arrives by itself.
 */
function giveModelsTo(tx: Transaction, id: string, vendor: string, restore: boolean): void {
  if (!restore) updateRow(tx, AiProviderEntity, id, { defaultModelId: '' });
  for (const model of modelsOfProvider(tx, id)) {
    updateRow(tx, AiModelEntity, model.id, restore ? { vendor } : { vendor, enabled: 0 });
    if (!restore) queueModel(tx, model.id, model);
  }
}

export function deleteProvider(id: string, restore = false): void {
  requireHandle('dataSource').transaction((tx) => {
    const provider = findRow(tx, AiProviderEntity, id);
    if (!provider) throw new Refusal(say('AI_PROVIDER_GONE'));
    assertMutable(provider, say('AI_ACTION_DELETE'));
    const models = modelsOfProvider(tx, id).map((model) => model.id);
    tx.delete(AiModelEntity).where(inArray(AiModelEntity.id, models)).run();
    tx.delete(AiProviderEntity).where(eq(AiProviderEntity.id, id)).run();
    if (restore) return;
    queueDeletions(tx, 'ai_model', models);
    addQueue('ai_provider', 'delete', { id }, tx);
  });
}

/**
 * Makes a provider the one that the agent works with on this device. If the account's own provider has no
 * model, it gets one now.
 */
export async function activateProvider(id: string): Promise<AiProviderView> {
  migrateLegacyProviders();
  const provider = requireHandle('dataSource').transaction((tx) => {
    const saved = readProvider(tx, id);
    requireComplete(saved);
    stopOthers(tx, id);
    updateRow(tx, AiProviderEntity, id, { enabled: 1 });
    return saved;
  });
  if (isSystemLocked(provider)) {
    // Without an account, or a network, the provider is current all the same.
    const synced = syncAccountProviderModels().catch(() => {});
    await Promise.race([synced, wait(MODEL_PATIENCE_MS, undefined, { ref: false })]);
  }
  return getProvider(id);
}

export function deactivateProvider(id: string): AiProviderView {
  migrateLegacyProviders();
  requireHandle('dataSource').transaction((tx) => {
    if (readProvider(tx, id).enabled === 1) updateRow(tx, AiProviderEntity, id, { enabled: 0 });
  });
  return getProvider(id);
}

export function getProvider(id: string): AiProviderView {
  migrateLegacyProviders();
  const database = requireHandle('dataSource');
  return viewOf(readProvider(database, id), modelsOfProvider(database, id));
}

export const listProviders = () => viewsWhere(() => true);

/** The providers that the agent could work with, each with the models that are switched on. */
export const listConfiguredProviders = () =>
  viewsWhere(({ apiKey, authMode }) => apiKey !== '' || authMode === 'account_token').map((provider) => ({
    ...provider,
    models: provider.models.filter(({ enabled }) => enabled === 1),
  }));

function viewsWhere(isWanted: (provider: AiProviderRow) => boolean): AiProviderView[] {
  migrateLegacyProviders();
  const database = requireHandle('dataSource');
  return allProviders(database)
    .filter(isWanted)
    .map((provider) => viewOf(provider, modelsOfProvider(database, provider.id)));
}
