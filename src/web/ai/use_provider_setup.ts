import { promiseTimeout } from '@vueuse/core';
import { computed, ref } from 'vue';
import type { AiModelTemplate, AiProviderFields } from '../../types/ai_provider';
import type { ServiceResult } from '../../types/service_result';
import { errorText } from '../failure';
import { t } from '../locales';
import { useAgentSession } from '../stores/agent_session/agent_session';

/** A step that is over at once would only flicker. */
const SAVE_AT_LEAST_MS = 350;
/** Long enough to read that it has worked. */
const SHOW_SUCCESS_MS = 1400;

export const SETUP_STEPS = ['save', 'finish'] as const;
type SetupStep = (typeof SETUP_STEPS)[number];
export type StepState = 'waiting' | 'running' | 'done' | 'failed';

interface WantedProvider {
  /** Missing for a new one. */
  id: string | undefined;
  fields: AiProviderFields;
  /** All of them are switched on. */
  models: AiModelTemplate[];
  /** The agent begins with this one. */
  model: string;
}

/** Saves a provider, then makes it ready for the agent. True once the person has seen that it is. */
export function useProviderSetup() {
  const { aiProvider } = window;
  const session = useAgentSession();
  const steps = ref<Record<SetupStep, StepState>>({ save: 'waiting', finish: 'waiting' });
  const failedStep = computed(() => SETUP_STEPS.find((step) => steps.value[step] === 'failed'));
  /** Why it has failed. */
  const reason = ref('');
  let wanted: WantedProvider;
  let savedId = '';

  async function run(step: SetupStep, work: () => Promise<void>): Promise<boolean> {
    steps.value[step] = 'running';
    reason.value = '';
    try {
      await work();
      steps.value[step] = 'done';
      return true;
    } catch (failure) {
      steps.value[step] = 'failed';
      reason.value = errorText(failure);
      return false;
    }
  }

  async function start(provider: WantedProvider): Promise<boolean> {
    wanted = provider;
    steps.value.finish = 'waiting';
    return (await run('save', save)) && finish();
  }

  async function save(): Promise<void> {
    const { id, fields } = wanted;
    const call = id ? aiProvider.update(id, fields) : aiProvider.add(fields);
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
    const picks = wanted.models.map(({ model, name }) => ({ model, name }));
    const selected = await aiProvider.modelSelect(savedId, picks);
    const models = requireData(selected, 'providerSetupModelsFailed');
    const first = models.find(({ model }) => model === wanted.model)?.id ?? '';
    const chosen = await aiProvider.modelSetDefault(savedId, first);
    requireData(chosen, 'providerSetupModelsFailed');
    if (!wanted.id && !session.activeProvider) {
      requireData(await aiProvider.activate(savedId), 'providerSetupEnableFailed');
    }
    if (!(await session.refreshProvider())) throw failure('providerSetupEnableFailed');
  }

  return { steps, failedStep, reason, start, finish };
}

type Failure = 'providerSetupSaveFailed' | 'providerSetupModelsFailed' | 'providerSetupEnableFailed';

const failure = (text: Failure) => new Error(t(`setting.aiAgent.messages.${text}`));

function requireData<T>(answer: ServiceResult<T>, text: Failure): T {
  if (!answer.ok) throw failure(text);
  return answer.data;
}
