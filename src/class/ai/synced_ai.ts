/*
 * Describes to the synchronisation how providers and their models are listed, written when they
 * arrive, and matched when two records mean the same. Arriving changes go through the same
 * functions as the person's own, with `restore` set to true, which keeps the provider functions
 * from queueing them for upload again. The account's own provider and its models are left out of
 * both lists, and inserts and updates meant for them are dropped.
 */
import { requireHandle } from '../../common/common';
import { AiModelEntity, AiProviderEntity } from '../../entity/ai_provider';
import type { AiModelFields, AiProviderRow } from '../../types/ai_provider';
import { oldestFirst, refer, type SyncedKind } from '../cloud/synced_kind';
import type { Transaction } from '../database/open';
import { findRow } from '../database/rows';
import { addModel, deleteModel, updateModel } from './models';
import { addProvider, deleteProvider, updateProvider } from './providers';
import { withBuiltinProviderTemplate } from './templates';
import { migrateLegacyProviders } from './upkeep';
import { isAccountProviderVendor } from './vendor_catalogue';

/** Whether a provider is the account's own, which every installation makes for itself. */
const isOwn = (tx: Transaction, providerId: string | undefined) =>
  isAccountProviderVendor(findRow(tx, AiProviderEntity, providerId ?? '')?.vendor);

/**
 * Both checks are needed: the vendor that arrives may be harmless while the id belongs to the
 * account's saved provider, or the other way round. An id that isn't saved yet counts as foreign,
 * so new providers get in.
 */
const isForeign = (id: string, provider?: AiProviderRow) =>
  !isAccountProviderVendor(provider?.vendor) && !isOwn(requireHandle('dataSource'), id);

const hasForeignProvider = ({ providerId }: AiModelFields) => !isOwn(requireHandle('dataSource'), providerId);

export const syncedAiProviders: SyncedKind = {
  entity: AiProviderEntity,
  list: (tx) => oldestFirst(AiProviderEntity)(tx).filter((id) => !isOwn(tx, id)),
  restore: {
    insert: (id, provider: AiProviderRow) => {
      // Rows with `builtin` 1 may arrive without name or address, so the template completes them
      // before they are saved.
      if (isForeign(id, provider)) addProvider(withBuiltinProviderTemplate(provider), id, true);
    },
    update: (id, provider: AiProviderRow) => {
      if (isForeign(id, provider)) updateProvider(id, withBuiltinProviderTemplate(provider), true);
    },
    delete: (id) => {
      // A deletion brings no row, so the saved one alone decides.
      if (isForeign(id)) deleteProvider(id, true);
    },
  },
  doubles: {
    // Providers that agree in all of these are doubles even under different ids. Name and sort are
    // left out, so a renamed copy still matches.
    identity: (provider: AiProviderRow) => [
      ...[provider.vendor, provider.source, provider.relayTemplateId, provider.adapter],
      ...[provider.baseUrl, provider.chatCompletionsUrl, provider.apiKey, provider.extraHeaders],
    ],
    replace: (id, by) => {
      refer(AiModelEntity, AiModelEntity.providerId, id, { providerId: by });
      // Keeps the choice of this device when its current provider is the one replaced. The old row
      // must still be there, or `enabled` falls back to 0. A 0 isn't handed on, as it would switch
      // off a current provider that stays.
      const { enabled = 0 } = findRow(requireHandle('dataSource'), AiProviderEntity, id) ?? {};
      if (enabled === 1) refer(AiProviderEntity, AiProviderEntity.id, by, { enabled });
    },
  },
  settle: migrateLegacyProviders,
};

export const syncedAiModels: SyncedKind = {
  entity: AiModelEntity,
  list: (tx) =>
    oldestFirst(AiModelEntity)(tx).filter((id) => !isOwn(tx, findRow(tx, AiModelEntity, id)?.providerId)),
  doubles: { identity: ({ providerId, model }: AiModelFields) => [providerId, model] },
  restore: {
    insert: (id, fields: AiModelFields) => {
      if (hasForeignProvider(fields)) addModel(fields, id, true);
    },
    update: (id, fields: AiModelFields) => {
      if (hasForeignProvider(fields)) updateModel(id, fields, true);
    },
    delete: (id) => deleteModel(id, true),
  },
};
