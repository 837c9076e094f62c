import { changedFields } from '../../rules/changed_fields';
import type { AiProviderFields, AiProviderView } from '../../types/ai_provider';
import { t } from '../locales';

/**
 * Call this before a changed address of a saved provider is used, even if only to ask for models. Without a
 * new key, the address gets the saved one. That must not be a key which another device has entered for the
 * old address since the form was opened.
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
