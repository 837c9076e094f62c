import { syncAccountProviderModels } from '../class/ai/account_model';
import { discoverModels } from '../class/ai/discovery';
import {
  addModel,
  deleteModelOf,
  listModels,
  selectModels,
  setDefaultModel,
  updateModelOf,
} from '../class/ai/models';
import {
  activateProvider,
  addProvider,
  deactivateProvider,
  deleteProvider,
  getProvider,
  listConfiguredProviders,
  listProviders,
  updateProvider,
} from '../class/ai/providers';
import { listTemplates } from '../class/ai/templates';
import { migrateLegacyProviders } from '../class/ai/upkeep';
import type { AiModelFields, AiModelPick, AiProviderFields } from '../types/ai_provider';
import { answer, ServiceBase } from './base';

/** The saved AI providers and their models. No key ever leaves the main process. */
export class AiProvider extends ServiceBase {
  /** Templates for known vendors and their models. */
  static templates() {
    return answer(listTemplates);
  }

  static list() {
    return answer(listProviders);
  }

  /** The providers that the agent could use, each with the models that are switched on. */
  static configuredList() {
    return answer(listConfiguredProviders);
  }

  static get(id: string) {
    return answer(() => getProvider(id));
  }

  static add(fields: AiProviderFields) {
    return answer(() => addProvider(fields));
  }

  static update(id: string, fields: AiProviderFields) {
    return answer(() => updateProvider(id, fields));
  }

  static delete(id: string) {
    return answer(() => deleteProvider(id));
  }

  /** Makes this provider the current one. */
  static activate(id: string) {
    return answer(() => activateProvider(id));
  }

  static deactivate(id: string) {
    return answer(() => deactivateProvider(id));
  }

  static modelList(providerId: string) {
    return answer(() => listModels(providerId));
  }

  /**
   * Finds the models that a provider offers, and saves none. `fields` are the provider's fields that are
   * about to be saved.
   */
  static modelDiscover(providerId: string, fields?: AiProviderFields) {
    return answer(() => discoverModels(providerId, fields));
  }

  /** Switches these models on, and all others off. */
  static modelSelect(providerId: string, models: AiModelPick[]) {
    return answer(() => selectModels(providerId, models));
  }

  static modelSetDefault(providerId: string, modelId: string) {
    return answer(() => setDefaultModel(providerId, modelId));
  }

  static modelAdd(providerId: string, fields: AiModelFields) {
    return answer(() => addModel({ ...fields, providerId }));
  }

  static modelUpdate(providerId: string, modelId: string, fields: AiModelFields) {
    return answer(() => updateModelOf(providerId, modelId, fields));
  }

  static modelDelete(providerId: string, modelId: string) {
    return answer(() => deleteModelOf(providerId, modelId));
  }

  /** Fails with the code 1004 if nobody is signed in. */
  static syncAccountProviderModels(force = false) {
    return answer(() => syncAccountProviderModels(force));
  }

  static migrateLegacyProviders() {
    return answer(migrateLegacyProviders);
  }
}
