/** Keeps the saved providers in the form of this version, whatever an earlier one or another device has left. */
import { inArray } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { AiProviderEntity } from '../../entity/ai_provider';
import { AI_ENDPOINT_SOURCES, type AiAccountProviderTemplate } from '../../types/ai_provider';
import { findRow, insertRow, updateRow } from '../database/rows';
import { unreadableFields } from '../secrets/unreadable';
import { getProtocolForAdapter, resolveProviderCapabilities } from './capabilities';
import { resolveAccountProviderEndpoints } from './endpoints';
import { allProviders, usableModels } from './saved_rows';
import { getBrandTemplate, withBuiltinProviderTemplate } from './templates';
import { AI_ACCOUNT_PROVIDER_TEMPLATES, isAccountProviderVendor } from './vendor_catalogue';

export const getBuiltinProviderId = (vendor: string) => `builtin_provider_${vendor}`;

/**
 * Called ahead of nearly all other functions, so it writes only what isn't right yet. Every device does this
 * for itself: nothing is queued.
 */
export function migrateLegacyProviders(): void {
  settleBuiltinRows();
  settleCapabilities();
  for (const template of AI_ACCOUNT_PROVIDER_TEMPLATES) ensureAccountProvider(template);
  chooseDefaultModels();
  keepOneCurrent();
}

const savedProviders = () => allProviders(requireHandle('dataSource'));

function deleteProviders(ids: string[]): void {
  if (ids.length === 0) return;
  requireHandle('dataSource').delete(AiProviderEntity).where(inArray(AiProviderEntity.id, ids)).run();
}

/**
 * Earlier versions had a row for every vendor. Those that the person used become normal ones, and the others
 * are deleted.
 */
function settleBuiltinRows(): void {
  for (const provider of savedProviders()) {
    const { id, vendor, apiKey, builtin, remark, deletable } = provider;
    if (builtin !== 1 || isAccountProviderVendor(vendor)) continue;
    const isUsed = apiKey || unreadableFields(requireHandle('dataSource'), AiProviderEntity, id).length > 0;
    if (isUsed && getBrandTemplate(vendor)) {
      const settled = { ...withBuiltinProviderTemplate(provider), remark, deletable, builtin: 0 };
      updateRow(requireHandle('dataSource'), AiProviderEntity, id, settled);
    } else {
      deleteProviders([id]);
    }
  }
}

function settleCapabilities(): void {
  for (const provider of savedProviders()) {
    const { kind, authMode, modelMode, managementPolicy, endpointSource } =
      resolveProviderCapabilities(provider);
    const isRight =
      provider.kind === kind &&
      provider.authMode === authMode &&
      provider.modelMode === modelMode &&
      provider.managementPolicy === managementPolicy &&
      AI_ENDPOINT_SOURCES.includes(provider.endpointSource);
    if (isRight) continue;
    const settled = { kind, authMode, modelMode, managementPolicy, endpointSource };
    updateRow(requireHandle('dataSource'), AiProviderEntity, provider.id, settled);
  }
}

/** Makes sure that the account has exactly one provider, which only the program writes. */
function ensureAccountProvider(template: AiAccountProviderTemplate): void {
  const database = requireHandle('dataSource');
  const { vendor, name, description, adapter, endpointMode, sort } = template;
  const id = getBuiltinProviderId(vendor);
  const others = savedProviders().filter((provider) => provider.vendor === vendor && provider.id !== id);
  deleteProviders(others.map((provider) => provider.id));
  const { kind, authMode, modelMode, managementPolicy, endpointSource } = resolveProviderCapabilities({
    vendor,
  });
  const fixed = {
    ...{ name, description, vendor, adapter, endpointMode, sort },
    source: 'official' as const,
    protocol: getProtocolForAdapter(adapter),
    ...resolveAccountProviderEndpoints(template),
    fullUrl: Number(endpointMode === 'full_url'),
    ...{ relayTemplateId: '', endpointOptionId: '', supportedModels: '' },
    ...{ apiKey: '', apiKeyPreview: '', extraHeaders: '', organization: '', project: '' },
    ...{ builtin: 0, deletable: 0 },
    ...{ kind, authMode, modelMode, managementPolicy, endpointSource },
  };
  const saved = findRow(database, AiProviderEntity, id);
  if (!saved) insertRow(database, AiProviderEntity, { id, ...fixed });
  else if (Object.entries(fixed).some(([column, value]) => saved[column as keyof typeof fixed] !== value)) {
    updateRow(database, AiProviderEntity, id, fixed);
  }
}

/**
 * Gives providers without a default model their first one. A default whose model isn't there stays: the model
 * may still be on its way from another device.
 */
function chooseDefaultModels(): void {
  const database = requireHandle('dataSource');
  for (const { id } of savedProviders().filter((provider) => !provider.defaultModelId)) {
    const [first] = usableModels(database, id);
    if (first) updateRow(database, AiProviderEntity, id, { defaultModelId: first.id });
  }
}

function keepOneCurrent(): void {
  const [, ...surplus] = savedProviders().filter(({ enabled }) => enabled === 1);
  if (surplus.length === 0) return;
  requireHandle('dataSource')
    .update(AiProviderEntity)
    .set({ enabled: 0 })
    .where(
      inArray(
        AiProviderEntity.id,
        surplus.map(({ id }) => id),
      ),
    )
    .run();
}
