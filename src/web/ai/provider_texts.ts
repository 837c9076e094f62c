import type { AiModelDiscovery, AiProviderView } from '../../types/ai_provider';
import { hasText, locale, t } from '../locales';
import { selectableModels } from '../stores/agent_session/providers';
import { useCloudAccountStore } from '../stores/cloud_account';

interface ProviderStatus {
  text: string;
  /** Set only if something keeps the provider from being used. */
  tone?: 'warning' | 'danger';
}

/** The name of a vendor as people know it, which may differ from its own. */
export function vendorName({ vendor, name }: { vendor: string; name: string }): string {
  const path = `setting.aiAgent.values.providerNames.${vendor}`;
  return hasText(path) ? t(path) : name;
}

const ADAPTER_NAMES = {
  openai_compatible: 'setting.aiAgent.values.openaiCompatible',
  anthropic_messages: 'setting.aiAgent.values.anthropicMessages',
  gemini_native: 'setting.aiAgent.values.geminiApi',
} as const;

/** Who runs the provider's service, and how it was added. */
export function providerOrigin(provider: AiProviderView): string {
  const isOfficial = provider.source === 'official';
  const whose = isOfficial ? vendorName(provider) : t('setting.aiAgent.values.custom');
  if (provider.authMode === 'account_token')
    return `${whose} · ${t('setting.aiAgent.values.officialAccount')}`;
  const how = isOfficial ? 'setting.aiAgent.values.brandPreset' : ADAPTER_NAMES[provider.adapter];
  return `${whose} · ${t(how)}`;
}

/** Why a provider's list of models can't be had, including the provider's own message; empty if it can. */
export function refusalText(list: AiModelDiscovery): string {
  if (list.fetched || !list.refusal) return '';
  return [t(`setting.aiAgent.refusals.${list.refusal}`), list.said].filter(Boolean).join('\n');
}

/** The credit in thousands, followed by "k". */
export function formatCredit(credit: number): string {
  return `${(credit / 1000).toLocaleString(locale.value, { maximumFractionDigits: 3 })}k`;
}

/** What keeps a provider from being used, or the number of its models if nothing does. */
export function providerStatus(provider: AiProviderView): ProviderStatus | undefined {
  if (provider.authMode === 'account_token') return accountStatus();
  if (!provider.apiKeyPreview) return { text: t('setting.aiAgent.status.noApiKey'), tone: 'danger' };
  const count = selectableModels(provider).length;
  if (count === 0) return { text: t('setting.aiAgent.status.noModels'), tone: 'warning' };
  return { text: t('setting.aiAgent.status.configuredWithModels', { count }) };
}

function accountStatus(): ProviderStatus | undefined {
  const { loginState, credit, creditLoading } = useCloudAccountStore();
  if (!loginState) return { text: t('setting.aiAgent.status.accountLoginRequired') };
  if (credit !== undefined) {
    const text = t('setting.aiAgent.status.creditBalance', { credit: formatCredit(credit) });
    return credit > 0 ? { text } : { text, tone: 'warning' };
  }
  return creditLoading ? { text: t('setting.aiAgent.status.creditLoading') } : undefined;
}
