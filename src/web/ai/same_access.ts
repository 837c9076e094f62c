import { changedFields } from '../../rules/changed_fields';
import type { AiProviderFields, AiProviderView } from '../../types/ai_provider';
import { t } from '../locales';

/**
 * Belongs before a new address of a saved provider is used, be it only to ask: without a key of its own it gets the
 * saved one, which must not be what another device has entered for its old address since the form was opened.
 */
export async function requireSameAccess(
  saved: AiProviderView | undefined,
  fields: AiProviderFields,
): Promise<void> {
  if (!saved || fields.apiKey !== '') return;
  const now = await window.aiProvider.get(saved.id);
  if (!now.ok) throw new Error(now.error);
  if (changedFields(saved, now.data).includes('apiKey'))
    throw new Error(t('setting.aiAgent.messages.providerChangedElsewhere'));
}
