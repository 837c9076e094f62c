import { requireHandle } from '../../../common/common';
import { say } from '../../../common/say';
import { AiModelEntity } from '../../../entity/ai_provider';
import type { AiModelRecord, AiProviderRow } from '../../../types/ai_provider';
import { createAccountTokenResolver } from '../../ai/account_token';
import { resolveProviderCapabilities } from '../../ai/capabilities';
import { AiClient } from '../../ai/client';
import { selectReasoningEffort } from '../../ai/lists';
import { createAgentProtocolAdapter } from '../../ai/protocols/agent_adapters';
import { getModelRetirementMessage } from '../../ai/retirement';
import { allProviders, usableModels } from '../../ai/saved_rows';
import { findModelTemplate, getAgentAdapterForProvider } from '../../ai/templates';
import { migrateLegacyProviders } from '../../ai/upkeep';
import { findRow } from '../../database/rows';
import { AgentRefusal } from '../refusal';
import { AdapterLLMClient } from './model_client';

/** How every run asks its model, apart from how hard it is to think. */
const AGENT_MODEL_DEFAULTS = { systemPrompt: '', temperature: 0.7, topP: 1, maxOutputTokens: 0 };

/** The model of one run. */
export interface AgentModelSelection {
  client: AdapterLLMClient;
  /** As the provider calls it. */
  model: string;
  /** Of its saved record. */
  modelId: string;
  systemPrompt: string;
  temperature: number;
  topP: number;
  /** 0: the run sets none. */
  maxOutputTokens: number;
  /** 0 when it isn't known. */
  contextWindow: number;
  reasoningEffort: string;
  /** Ends its connections, with whatever is under way on them. */
  close(): Promise<void>;
}

/** Nobody can go on with a run until the person has changed their settings. */
export class NoUsableModel extends AgentRefusal {
  constructor(message: string) {
    super('AGENT_MODEL_UNAVAILABLE', message);
  }
}

export class AgentLLMClientFactory {
  /**
   * Of the current provider: the given model, or else its default. Refuses in words for the person. What goes on
   * does so with the default where its own model can't be used any more.
   */
  create(modelId?: string, goesOn = false): AgentModelSelection {
    migrateLegacyProviders();
    const provider = allProviders(requireHandle('dataSource')).find(({ enabled }) => enabled === 1);
    if (!provider) throw new NoUsableModel(say('AGENT_NO_PROVIDER'));
    if (!getAgentAdapterForProvider(provider.vendor)) {
      throw new NoUsableModel(say('AGENT_PROVIDER_UNSUITABLE', { name: provider.name }));
    }
    const record = chooseModel(provider, modelId, goesOn);
    const retirement = getModelRetirementMessage(provider, record.model);
    if (retirement) throw new NoUsableModel(retirement);
    const template = findModelTemplate(provider.vendor, record.model);
    const contextWindow = record.contextWindow || template?.contextWindow || 0;
    const maxOutputTokens = record.maxOutputTokens || template?.maxOutputTokens || 0;
    const connection = new AiClient(provider);
    const adapter = createAgentProtocolAdapter({
      ...provider,
      ...credentialOf(provider),
      client: connection,
    });
    return {
      ...AGENT_MODEL_DEFAULTS,
      client: new AdapterLLMClient(adapter, { contextWindow, maxOutputTokens }),
      model: record.model,
      modelId: record.id,
      contextWindow,
      reasoningEffort:
        selectReasoningEffort(template?.reasoningEfforts ?? record.reasoningEfforts) || 'medium',
      close: () => connection.close(),
    };
  }
}

/** A model that was named is taken or refused; only the default gives way to another one. */
function chooseModel(
  provider: AiProviderRow,
  modelId: string | undefined,
  mayBeOther: boolean,
): AiModelRecord {
  const { id, defaultModelId } = provider;
  const database = requireHandle('dataSource');
  const named = findRow(database, AiModelEntity, modelId || defaultModelId);
  const isUsable = named?.enabled === 1 && named.providerId === id;
  if (!isUsable && modelId && mayBeOther) return chooseModel(provider, undefined, false);
  const model = isUsable ? named : !modelId && usableModels(database, id)[0];
  if (!model) throw new NoUsableModel(say('AGENT_NO_MODEL'));
  return model;
}

function credentialOf(provider: AiProviderRow) {
  if (resolveProviderCapabilities(provider).authMode === 'account_token') {
    return { apiKey: '', accessTokenResolver: createAccountTokenResolver() };
  }
  const { apiKey } = provider;
  if (!apiKey) throw new NoUsableModel(say('AI_KEY_UNUSABLE'));
  return { apiKey };
}
