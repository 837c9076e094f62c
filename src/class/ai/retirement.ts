/*
 * Decides whether a provider can no longer use a model, and puts the reason into words for the
 * person. The vendor and model name are looked up in a fixed table, then the date is checked, and
 * last the address that the provider really calls. A message comes out when all three agree;
 * anything else gives undefined. Nothing is stored or fetched, and `now` can be passed in to ask
 * about another moment.
 */
import { say } from '../../common/say';
import type { AiProviderRow } from '../../types/ai_provider';
import { getBrandTemplate } from './templates';

/** Models that their vendors have switched off, from midnight UTC of the day on. */
const MODEL_RETIREMENTS = [
  { vendor: 'openai', models: ['gpt-5.2-codex'], shutdownDate: '2026-07-23' },
  {
    vendor: 'anthropic',
    models: ['claude-opus-4-1', 'claude-opus-4-1-20250805'],
    shutdownDate: '2026-08-05',
  },
  { vendor: 'moonshot', models: ['kimi-k2.5'], shutdownDate: '2026-08-31' },
  {
    vendor: 'anthropic',
    models: ['claude-sonnet-4-5', 'claude-sonnet-4-5-20250929'],
    shutdownDate: '2026-11-30',
  },
  { vendor: 'openai', models: ['gpt-5.3-codex', 'gpt-5.4-nano'], shutdownDate: '2027-04-01' },
];

type Endpoint = Pick<AiProviderRow, 'vendor' | 'baseUrl' | 'chatCompletionsUrl'>;

/** Why the model can't be used any more; undefined while it can. A gateway may go on serving it. */
export function getModelRetirementMessage(
  provider: Endpoint,
  model: string,
  now = new Date(),
): string | undefined {
  // Names are compared whole, so an entry for `gpt-5.3-codex` doesn't catch
  // `gpt-5.3-codex-custom`. Every dated name needs its own place in the list.
  const retired = MODEL_RETIREMENTS.find(
    ({ vendor, models }) => vendor === provider.vendor && models.includes(model),
  );
  // A date without a time is read as midnight UTC. For 2027-04-01 the model still works at
  // 23:59:59.999Z on 31 March and is retired from 00:00:00Z on.
  if (!retired || now < new Date(retired.shutdownDate) || !isOfficial(provider)) return undefined;
  return say('AI_MODEL_RETIRED', { model, shutdownDate: retired.shutdownDate });
}

function isOfficial({ vendor, baseUrl, chatCompletionsUrl }: Endpoint): boolean {
  const template = getBrandTemplate(vendor);
  // The chat address wins over the base address, so an official base with a gateway's chat address
  // counts as a gateway.
  const address = chatCompletionsUrl.trim() || baseUrl.trim();
  // `new URL` throws on text that is no address, so this check has to come before the comparison
  // below.
  if (!template || !URL.canParse(address)) return false;
  const official = [
    template.officialChatCompletionsUrl ?? template.officialBaseUrl,
    ...(template.officialBaseUrlOptions ?? []).map((option) => option.baseUrl),
  ];
  // The origin is scheme, host and port. A different path still counts as official, while another
  // port or a longer host name doesn't.
  return official.some((one) => new URL(one).origin === new URL(address).origin);
}
