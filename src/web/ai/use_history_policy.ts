import { computed, onScopeDispose, ref } from 'vue';
import { type AgentHistoryPolicy, DEFAULT_AGENT_HISTORY } from '../../rules/agent_history';
import { SETTING_RULES } from '../../rules/settings';
import { t } from '../locales';
import { useSettingsStore } from '../stores/settings';
import { askToConfirm } from '../widgets/dialogs/confirm_dialog';
import { showErrorToast, showSuccessToast } from '../widgets/toasts';

const NUMBERS = ['maxConversations', 'eventRetentionDays', 'artifactTtlDays'] as const;
/**
 * The fields in the order in which they are saved. The mode is last: once it starts to delete, the numbers
 * have to be the new ones.
 */
const FIELDS = [...NUMBERS, 'retentionMode'] as const;
type Field = (typeof FIELDS)[number];

/** The policy in the form. A number field that is empty holds an empty text. */
type EditedPolicy = Pick<AgentHistoryPolicy, 'retentionMode'> & Record<(typeof NUMBERS)[number], number | ''>;

/**
 * How much of the agent's work is kept, as saved and as edited. A change takes effect only when it is saved,
 * since a stricter policy deletes things for good.
 */
export function useHistoryPolicy() {
  const settings = useSettingsStore();
  const saved = ref<AgentHistoryPolicy>({ ...DEFAULT_AGENT_HISTORY });
  const edited = ref<EditedPolicy>({ ...DEFAULT_AGENT_HISTORY });
  const isLoaded = ref(false);
  const busy = ref<'loading' | 'confirming' | 'saving'>();
  const isLocked = computed(() => !isLoaded.value || busy.value !== undefined);
  const isDirty = computed(() => FIELDS.some((field) => edited.value[field] !== saved.value[field]));
  let isGone = false;
  onScopeDispose(() => {
    isGone = true;
  });

  function undo(): void {
    edited.value = { ...saved.value };
  }

  /** Reads the saved policy. Gives the error message if that failed. */
  async function read(): Promise<string | undefined> {
    const answer = await settings.reload();
    isLoaded.value = answer.ok;
    if (!answer.ok) return answer.error || t('setting.aiAgent.messages.historyLoadFailed');
    const stored: Record<Field, unknown> = answer.data.agent.history;
    const usable = FIELDS.filter((field) => isAllowed(field, stored[field]));
    saved.value = {
      ...DEFAULT_AGENT_HISTORY,
      ...Object.fromEntries(usable.map((field) => [field, stored[field]])),
    };
    undo();
    return undefined;
  }

  async function load(): Promise<void> {
    busy.value = 'loading';
    const failure = await read();
    busy.value = undefined;
    if (failure && !isGone) showErrorToast(failure);
  }

  async function save(): Promise<void> {
    if (isLocked.value || !isDirty.value) return;
    const wanted = wantedPolicy(edited.value, saved.value);
    if (!wanted) {
      showErrorToast(t('setting.aiAgent.validation.historyRange'));
      return;
    }
    busy.value = 'confirming';
    if ((await confirmReductions(saved.value, wanted)) && !isGone) {
      busy.value = 'saving';
      const failure = await store(wanted);
      if (failure) {
        await read();
        showErrorToast(failure);
      } else {
        undo();
        showSuccessToast(t('setting.aiAgent.messages.historySaved'));
      }
    }
    busy.value = undefined;
  }

  /**
   * Saves the changed fields one after the other. Gives the error message if one fails; those before it stay
   * saved.
   */
  async function store(wanted: AgentHistoryPolicy): Promise<string | undefined> {
    for (const field of FIELDS.filter((name) => wanted[name] !== saved.value[name])) {
      const answer = await storeField(field, wanted);
      if (!answer.ok) return answer.error || t('setting.aiAgent.messages.historySaveFailed');
      saved.value = { ...saved.value, [field]: wanted[field] };
    }
    return undefined;
  }

  void load();
  return { edited, saved, isLoaded, busy, isLocked, isDirty, load, save, undo };
}

const isAllowed = (field: Field, value: unknown) =>
  SETTING_RULES.get(`app.agent.history.${field}`)?.accepts(value) === true;

/**
 * The policy to save; undefined if a number is out of range. If everything is kept, the numbers have no
 * meaning and stay as they were.
 */
function wantedPolicy(edited: EditedPolicy, saved: AgentHistoryPolicy): AgentHistoryPolicy | undefined {
  if (edited.retentionMode === 'forever') return { ...saved, retentionMode: 'forever' };
  const isComplete = NUMBERS.every((field) => isAllowed(field, edited[field]));
  return isComplete ? (edited as AgentHistoryPolicy) : undefined;
}

function storeField(field: Field, policy: AgentHistoryPolicy) {
  const { settings } = window;
  switch (field) {
    case 'maxConversations':
      return settings.setAgentHistoryMaxConversations(policy.maxConversations);
    case 'eventRetentionDays':
      return settings.setAgentHistoryEventRetentionDays(policy.eventRetentionDays);
    case 'artifactTtlDays':
      return settings.setAgentHistoryArtifactTtlDays(policy.artifactTtlDays);
    case 'retentionMode':
      return settings.setAgentHistoryRetentionMode(policy.retentionMode);
  }
}

/**
 * Asks first if the change may delete something that is kept now. The days for artifacts only affect new
 * ones.
 */
async function confirmReductions(from: AgentHistoryPolicy, to: AgentHistoryPolicy): Promise<boolean> {
  const reductions: string[] = [];
  if (from.retentionMode === 'forever' && to.retentionMode === 'count') {
    reductions.push(t('setting.aiAgent.confirms.historyRetentionReduction'));
  }
  if (to.maxConversations < from.maxConversations) {
    const change = { from: from.maxConversations, to: to.maxConversations };
    reductions.push(t('setting.aiAgent.confirms.historyMaxConversationsReduction', change));
  }
  if (to.eventRetentionDays < from.eventRetentionDays) {
    const change = { from: from.eventRetentionDays, to: to.eventRetentionDays };
    reductions.push(t('setting.aiAgent.confirms.historyEventRetentionReduction', change));
  }
  if (reductions.length === 0) return true;
  return askToConfirm({
    title: t('setting.aiAgent.confirms.historyReductionTitle'),
    txt: reductions.join(' '),
    cancelText: t('word.cancel'),
    width: 440,
  });
}
