/** The model of the AI service that comes with the cloud account. The service chooses it, not the person. */
import { requireHandle } from '../../common/common';
import { AiProviderEntity } from '../../entity/ai_provider';
import { isPlainRecord } from '../../rules/records';
import type { AiModelCandidate, AiProviderRow } from '../../types/ai_provider';
import { signedOut } from '../cloud/account';
import { CloudCode } from '../cloud/request';
import { findRow } from '../database/rows';
import { type AccountTokenResolver, createAccountTokenResolver } from './account_token';
import { AiClient, AiRequestError } from './client';
import { AI_MODEL_DISCOVERY_TIMEOUT_MS, mapDiscoveredModels } from './discovery';
import { selectModels } from './models';
import { normalizeAiError, safeProviderUrl } from './provider_error';
import { usableModels } from './saved_rows';
import { getBuiltinProviderId, migrateLegacyProviders } from './upkeep';
import { AI_ACCOUNT_PROVIDER_TEMPLATES } from './vendor_catalogue';

/**
 * Asks the service for its model if there is none, or in any case with `force`. If that fails, the one that
 * works stays. `synced` tells whether there is one now.
 */
export async function syncAccountProviderModels(force = false): Promise<{ synced: boolean }> {
  migrateLegacyProviders();
  const resolveToken = createAccountTokenResolver();
  if (!(await resolveToken())) throw signedOut();
  const database = requireHandle('dataSource');
  let synced = false;
  for (const { vendor } of AI_ACCOUNT_PROVIDER_TEMPLATES) {
    const provider = findRow(database, AiProviderEntity, getBuiltinProviderId(vendor));
    if (!provider) continue;
    if (force || usableModels(database, provider.id).length === 0) {
      const model = await fetchAccountProviderModel(provider, resolveToken);
      if (model) selectModels(provider.id, [model]);
    }
    synced ||= usableModels(database, provider.id).length > 0;
  }
  return { synced };
}

async function fetchAccountProviderModel(
  provider: AiProviderRow,
  resolveToken: AccountTokenResolver,
): Promise<AiModelCandidate | undefined> {
  const { name, vendor, modelsUrl: url } = provider;
  const client = new AiClient(provider);
  const ask = async (isRefused: boolean) => {
    const token = await resolveToken(isRefused);
    if (!token) throw new Error('账户登录状态不可用');
    const signal = AbortSignal.timeout(AI_MODEL_DISCOVERY_TIMEOUT_MS);
    return client.read({ url, headers: { authorization: `Bearer ${token}` }, secret: token, signal });
  };
  try {
    const answer = await ask(false).catch((error) => {
      if (error instanceof AiRequestError && error.status === 401) return ask(true);
      throw error;
    });
    const models = pickModelArray(isSignedOut(answer) ? await ask(true) : answer);
    return mapDiscoveredModels(vendor, models)[0];
  } catch (error) {
    const { status, code, message } = normalizeAiError(error);
    const details = { name, vendor, url: safeProviderUrl(url), status, code, message };
    console.warn('[AI_MODEL] account model sync failed', details);
    return undefined;
  } finally {
    await client.close();
  }
}

/**
 * Whether the service has refused the token. The cloud service has its own way to say so, beside the status.
 */
const isSignedOut = (answer: unknown) => isPlainRecord(answer) && answer.code === CloudCode.signedOut;

/** The list of models, as vendors give it, or wrapped as the cloud service wraps its answers. */
function pickModelArray(answer: unknown): unknown[] {
  const { data, models } = isPlainRecord(answer) ? answer : {};
  const inner = isPlainRecord(data) ? data : {};
  return [answer, data, models, inner.list, inner.items, inner.data].find((one) => Array.isArray(one)) ?? [];
}
