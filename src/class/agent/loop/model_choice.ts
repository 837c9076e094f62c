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

/** The settings with which every run asks its model. Only the reasoning effort is another one each time. */
const AGENT_MODEL_DEFAULTS = { systemPrompt: '', temperature: 0.7, topP: 1, maxOutputTokens: 0 };

/** The model of one run. */
export interface AgentModelSelection {
  client: AdapterLLMClient;
  /** The provider's name for the model. */
  model: string;
  /** The id of the model's saved record. */
  modelId: string;
  systemPrompt: string;
  temperature: number;
  topP: number;
  /** 0 if the run sets no limit. */
  maxOutputTokens: number;
  /** 0 when it isn't known. */
  contextWindow: number;
  reasoningEffort: string;
  /** Ends the connections of the client, with whatever is under way on them. */
  close(): Promise<void>;
}

/** There is no model to use. Nobody can go on with a run until the person has changed their settings. */
export class NoUsableModel extends AgentRefusal {
  constructor(message: string) {
    super('AGENT_MODEL_UNAVAILABLE', message);
  }
}

export class AgentLLMClientFactory {
  /**
   * Chooses the given model of the current provider, or else its default. If that can't be, the error is a
   * text for the person. With `goesOn`, the default takes the place of a run's own model that can't be used
   * any more.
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

/** A model that was named is taken or refused. Only the default gives way to another one. */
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
