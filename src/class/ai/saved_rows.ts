/** Functions that every change of the saved providers and their models builds on. */
import { asc, eq, max, ne } from 'drizzle-orm';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { AiModelEntity, AiProviderEntity } from '../../entity/ai_provider';
import type { AiModelRecord, AiProviderRow } from '../../types/ai_provider';
import { addQueue, queueUpdate } from '../cloud/queue';
import type { Transaction } from '../database/open';
import { findRow, updateRow } from '../database/rows';
import { resolveProviderCapabilities } from './capabilities';

export function readProvider(tx: Transaction, id: string): AiProviderRow {
  const provider = findRow(tx, AiProviderEntity, id);
  if (!provider) throw new Refusal(say('AI_SETTINGS_GONE'));
  return provider;
}

export const allProviders = (tx: Transaction): AiProviderRow[] =>
  tx.select().from(AiProviderEntity).orderBy(asc(AiProviderEntity.sort)).all();

export const modelsOfProvider = (tx: Transaction, providerId: string): AiModelRecord[] =>
  tx
    .select()
    .from(AiModelEntity)
    .where(eq(AiModelEntity.providerId, providerId))
    .orderBy(asc(AiModelEntity.sort))
    .all();

export function nextProviderSort(tx: Transaction): number {
  const last = tx
    .select({ sort: max(AiProviderEntity.sort) })
    .from(AiProviderEntity)
    .get();
  return (last?.sort ?? 0) + 1;
}

export const nextModelSort = (tx: Transaction, providerId: string) =>
  Math.max(0, ...modelsOfProvider(tx, providerId).map(({ sort }) => sort)) + 1;

export const isSystemLocked = (provider: AiProviderRow) =>
  resolveProviderCapabilities(provider).managementPolicy === 'system_locked';

export function assertMutable(provider: AiProviderRow, action: string): void {
  if (isSystemLocked(provider)) {
    throw new Refusal(say('AI_PROVIDER_FIXED', { name: provider.name || say('AI_THIS_PROVIDER'), action }));
  }
}

/** Switches off all other providers, since at most one is current. */
export function stopOthers(tx: Transaction, id: string): void {
  tx.update(AiProviderEntity).set({ enabled: 0 }).where(ne(AiProviderEntity.id, id)).run();
}

/**
 * Queues a provider for the other devices, unless it is the cloud account's own, which stays on this one.
 * `before` is the record as it was saved; a new one has none.
 */
export function queueProvider(tx: Transaction, id: string, before?: AiProviderRow): void {
  const provider = readProvider(tx, id);
  if (isSystemLocked(provider)) return;
  if (before) queueUpdate(tx, 'ai_provider', before, provider);
  else addQueue('ai_provider', 'insert', provider, tx);
}

export function queueModel(tx: Transaction, id: string, before?: AiModelRecord): void {
  const model = findRow(tx, AiModelEntity, id);
  const provider = model && findRow(tx, AiProviderEntity, model.providerId);
  if (!provider || isSystemLocked(provider)) return;
  if (before) queueUpdate(tx, 'ai_model', before, model);
  else addQueue('ai_model', 'insert', model, tx);
}

/**
 * If the default model can't be used, the first one that can takes its place. The agent needs one that calls
 * tools.
 */
export function repairDefaultModel(tx: Transaction, providerId: string): void {
  const provider = findRow(tx, AiProviderEntity, providerId);
  if (!provider) return;
  const usable = usableModels(tx, providerId);
  if (usable.some(({ id }) => id === provider.defaultModelId)) return;
  const defaultModelId = usable[0]?.id ?? '';
  if (defaultModelId === provider.defaultModelId) return;
  updateRow(tx, AiProviderEntity, providerId, { defaultModelId });
  queueProvider(tx, providerId, provider);
}

export const usableModels = (tx: Transaction, providerId: string) =>
  modelsOfProvider(tx, providerId).filter(({ enabled, supportTools }) => enabled === 1 && supportTools !== 0);
