import { promiseTimeout } from '@vueuse/core';
import { computed, ref } from 'vue';
import type {
  AiModelCandidate,
  AiModelPick,
  AiProviderFields,
  AiProviderView,
} from '../../types/ai_provider';
import type { ServiceResult } from '../../types/service_result';
import { errorText } from '../failure';
import { t } from '../locales';
import { useAgentSession } from '../stores/agent_session/agent_session';
import { picksAmong } from './provider_form';
import { refusalText } from './provider_texts';
import { requireSameAccess } from './same_access';

/** The least time that the first step is shown, since it would only flicker otherwise. */
const SAVE_AT_LEAST_MS = 350;
/** How long the success stays on screen, so that it can be read. */
const SHOW_SUCCESS_MS = 1400;

export const SETUP_STEPS = ['save', 'finish'] as const;
type SetupStep = (typeof SETUP_STEPS)[number];
export type StepState = 'waiting' | 'running' | 'done' | 'failed';

interface WantedProvider {
  /** The saved provider; missing for a new one. */
  saved?: AiProviderView | undefined;
  fields: AiProviderFields;
  /** The models to switch on. All others are switched off. */
  models: AiModelPick[];
  /** The model that the agent uses first. */
  model: string;
  /** Whether these are the models of a gateway for which nobody has chosen any. */
  isGuessed?: boolean;
}

/**
 * Checks a provider's key, saves the provider, and sets it up for the agent. Gives true once the person has
 * seen that it is ready.
 */
export function useProviderSetup() {
  const { aiProvider } = window;
  const session = useAgentSession();
  const steps = ref<Record<SetupStep, StepState>>({ save: 'waiting', finish: 'waiting' });
  const failedStep = computed(() => SETUP_STEPS.find((step) => steps.value[step] === 'failed'));
  /** Why a step has failed, or empty. */
  const reason = ref('');
  /** Whether nothing is saved yet, because the provider is still being asked or has refused. */
  const isUnverified = ref(false);
  /** The name of the model that a gateway has instead of the guessed one. */
  const ownModel = ref('');
  let wanted: WantedProvider | undefined;
  let savedId = '';
  /** The models that the provider has listed. */
  let offered: AiModelCandidate[] = [];

  async function run(step: SetupStep, work: () => Promise<void>): Promise<boolean> {
    const asked = wanted;
    steps.value[step] = 'running';
    reason.value = '';
    try {
      await work();
      // The person may have gone back to the form, and even started again.
      if (wanted !== asked) return false;
      steps.value[step] = 'done';
      return true;
    } catch (failure) {
      if (wanted !== asked) return false;
      steps.value[step] = 'failed';
      reason.value = errorText(failure);
      return false;
    }
  }

  async function start(provider: WantedProvider): Promise<boolean> {
    wanted = provider;
    offered = [];
    ownModel.value = '';
    isUnverified.value = true;
    steps.value.finish = 'waiting';
    return (await run('save', () => verify(provider))) && saveAnyway();
  }

  /**
   * Saves the provider even if it has not confirmed the key. It may have no list of models, or be out of
   * reach at the moment.
   */
  async function saveAnyway(): Promise<boolean> {
    isUnverified.value = false;
    return (await run('save', save)) && finish();
  }

  /** Ignores all answers that are still to come. */
  function stop(): void {
    wanted = undefined;
  }

  /** Checks the key by asking for the list of models, which every provider gives for a valid key only. */
  async function verify({ saved, fields }: WantedProvider): Promise<void> {
    await requireSameAccess(saved, fields);
    const answer = await aiProvider.modelDiscover(saved?.id ?? '', fields);
    const discovery = requireData(answer, 'providerSetupSaveFailed');
    const refusal = refusalText(discovery);
    if (refusal) throw new Error(refusal);
    if (discovery.fetched) offered = discovery.models;
  }

  async function save(): Promise<void> {
    const { saved, fields } = requireWanted();
    await requireSameAccess(saved, fields);
    const call = saved ? aiProvider.update(saved.id, fields) : aiProvider.add(fields);
    const [answer] = await Promise.all([call, promiseTimeout(SAVE_AT_LEAST_MS)]);
    savedId = requireData(answer, 'providerSetupSaveFailed').id;
  }

  /** Sets the provider up for the agent. This can be repeated once the provider is saved. */
  async function finish(): Promise<boolean> {
    if (!(await run('finish', makeReady))) return false;
    await promiseTimeout(SHOW_SUCCESS_MS);
    return true;
  }

  async function makeReady(): Promise<void> {
    const { saved } = requireWanted();
    await chooseModels();
    if (!saved && !session.activeProvider) {
      requireData(await aiProvider.activate(savedId), 'providerSetupEnableFailed');
    }
    if (!(await session.refreshProvider())) throw failure('providerSetupEnableFailed');
  }

  /**
   * Saves the chosen models. If they are the same as before, nothing is saved, since a sync may have changed
   * them meanwhile.
   */
  async function chooseModels(): Promise<void> {
    const asked = requireWanted();
    const { saved } = asked;
    const { models, model } = picksAmong(offered, asked);
    if (model !== asked.model) ownModel.value = offered.find((one) => one.model === model)?.name ?? model;
    let chosen = saved?.models ?? [];
    const names = new Set(models.map((one) => one.model));
    if (chosen.length !== names.size || !chosen.every((one) => names.has(one.model))) {
      chosen = requireData(await aiProvider.modelSelect(savedId, models), 'providerSetupModelsFailed');
    }
    const first = chosen.find((one) => one.model === model)?.id ?? '';
    if (first === saved?.defaultModelId) return;
    requireData(await aiProvider.modelSetDefault(savedId, first), 'providerSetupModelsFailed');
  }

  function requireWanted(): WantedProvider {
    if (!wanted) throw new Error('No provider is being set up.');
    return wanted;
  }

  return { steps, failedStep, reason, isUnverified, ownModel, start, saveAnyway, stop, finish };
}

type Failure = 'providerSetupSaveFailed' | 'providerSetupModelsFailed' | 'providerSetupEnableFailed';

const failure = (text: Failure) => new Error(t(`setting.aiAgent.messages.${text}`));

function requireData<T>(answer: ServiceResult<T>, text: Failure): T {
  if (!answer.ok) throw failure(text);
  return answer.data;
}
