import type { AiModelRecord, AiProviderView } from '../../../types/ai_provider';
import { ACCOUNT_VENDOR } from '../../ai/vendor_logos';
import { t } from '../../locales';

/**
 * The name of a model. With an account, the service chooses the model itself, and its real name says nothing
 * to the person.
 */
export function modelName({ vendor }: AiProviderView, { name, model }: AiModelRecord): string {
  return vendor === ACCOUNT_VENDOR ? t('aiAgentPanel.kvSmartModel') : name || model;
}
