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

/** A step that is over at once would only flicker. */
const SAVE_AT_LEAST_MS = 350;
/** Long enough to read that it has worked. */
const SHOW_SUCCESS_MS = 1400;

export const SETUP_STEPS = ['save', 'finish'] as const;
type SetupStep = (typeof SETUP_STEPS)[number];
export type StepState = 'waiting' | 'running' | 'done' | 'failed';

interface WantedProvider {
  /** Missing for a new one. */
  saved?: AiProviderView | undefined;
  fields: AiProviderFields;
  /** Exactly these are switched on. */
  models: AiModelPick[];
  /** The agent begins with this one. */
  model: string;
  /** Of a gateway whose models nobody has chosen. */
  isGuessed?: boolean;
}

/** Saves a provider that has taken its key, then makes it ready for the agent. True once the person has seen that it is. */
export function useProviderSetup() {
  const { aiProvider } = window;
  const session = useAgentSession();
  const steps = ref<Record<SetupStep, StepState>>({ save: 'waiting', finish: 'waiting' });
  const failedStep = computed(() => SETUP_STEPS.find((step) => steps.value[step] === 'failed'));
  /** Why it has failed. */
  const reason = ref('');
  /** The provider is asked, which may take long, or has refused; nothing is saved yet. */
  const isUnverified = ref(false);
  /** The name of the model that a gateway has in place of the guessed one. */
  const ownModel = ref('');
  let wanted: WantedProvider | undefined;
  let savedId = '';
  /** As the provider has listed them. */
  let offered: AiModelCandidate[] = [];

  async function run(step: SetupStep, work: () => Promise<void>): Promise<boolean> {
    const asked = wanted;
    steps.value[step] = 'running';
    reason.value = '';
    try {
      await work();
      // The person may have gone back to the form, and even begun anew.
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

  /** Who answers may not know its models, or not be reachable just now. */
  async function saveAnyway(): Promise<boolean> {
    isUnverified.value = false;
    return (await run('save', save)) && finish();
  }

  /** Whatever is still asked counts no more. */
  function stop(): void {
    wanted = undefined;
  }

  /** The list of its models is the one thing that every provider gives for a key, and for nothing else. */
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

  /** Can be tried again once the provider is saved. */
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

  /** A choice that is the saved one is left alone: a sync may have brought another meanwhile. */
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
