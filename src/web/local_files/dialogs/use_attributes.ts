import { computed, reactive, ref, shallowRef } from 'vue';
import type { LocalFileEntry } from '../../../types/local_file';
import type { LocalFileMutationContext } from '../../../types/local_file_editing';
import { codeOf } from '../../failure';
import { useNewestAnswer } from '../../use_newest_answer';

const UNKNOWN = 'LOCAL_OPERATION_OUTCOME_UNKNOWN';

/** The same things can be changed, so that what the person has entered still means the same. */
function isAlike(one: LocalFileMutationContext, other: LocalFileMutationContext): boolean {
  const shape = ({ kind, capabilities, mode, readOnly, hidden }: LocalFileMutationContext) =>
    [
      kind,
      capabilities.posixMode,
      capabilities.windowsAttributes,
      ...[mode, readOnly, hidden].map(isNull),
    ].join();
  return shape(one) === shape(other);
}
const isNull = (value: unknown) => value === null;

/** What is known of one file of this machine, and its attributes while they are being changed. */
export function useAttributes() {
  const { ask, forget, isWaiting } = useNewestAnswer();
  const path = ref('');
  const entry = shallowRef<LocalFileEntry>();
  const context = shallowRef<LocalFileMutationContext>();
  const fields = reactive({ mode: '', readOnly: false, hidden: false });
  const isSaving = ref(false);
  /** The context is the newest one. */
  const isCurrent = ref(false);
  /** Something else stands at the path now, for which what was entered has no meaning. */
  const isReplaced = ref(false);
  /** The codes of why there is nothing to show, and of why nothing can be changed. */
  const errors = reactive({ entry: '', change: '' });

  const form = computed(() => {
    const { capabilities, mode, readOnly, hidden } = context.value ?? {};
    if (capabilities?.posixMode && mode !== null) return 'posix';
    return capabilities?.windowsAttributes && readOnly !== null && hidden !== null ? 'windows' : undefined;
  });
  const isModeValid = computed(() => /^[0-7]{3}$/.test(fields.mode));
  const isChanged = computed(() => {
    const { mode, readOnly, hidden } = context.value ?? {};
    if (form.value === 'posix') return !isModeValid.value || Number.parseInt(fields.mode, 8) !== mode;
    return form.value === 'windows' && (fields.readOnly !== readOnly || fields.hidden !== hidden);
  });
  const isUncertain = computed(() => errors.change === UNKNOWN);
  const canEdit = computed(() => form.value && isCurrent.value && !isWaiting.value && !isUncertain.value);

  function close(): void {
    forget();
    path.value = '';
    entry.value = context.value = undefined;
    isSaving.value = isCurrent.value = isReplaced.value = false;
    Object.assign(errors, { entry: '', change: '' });
  }

  /** Keeps what has been entered, which may then be saved over a file that has changed meanwhile. */
  async function load(): Promise<void> {
    const { value: before } = context;
    isCurrent.value = isReplaced.value = false;
    entry.value = undefined;
    Object.assign(errors, { entry: '', change: '' });
    const both = Promise.all([
      window.localFile.stat(path.value),
      window.localFile.getMutationContext(path.value),
    ]);
    const answer = await ask(both.then((data) => ({ ok: true, data })));
    if (!answer?.ok) return;
    const [facts, changes] = answer.data;
    if (facts.ok) entry.value = facts.data;
    else errors.entry = codeOf(facts);
    if (!changes.ok) errors.change = codeOf(changes);
    else if (before && !isAlike(before, changes.data)) {
      errors.change = 'LOCAL_FILE_CHANGED';
      isReplaced.value = true;
    } else {
      context.value = changes.data;
      isCurrent.value = facts.ok;
      if (!before) fill(changes.data);
    }
  }

  function fill({ mode, readOnly, hidden }: LocalFileMutationContext): void {
    fields.mode = mode === null ? '' : mode.toString(8).padStart(3, '0');
    fields.readOnly = readOnly === true;
    fields.hidden = hidden === true;
  }

  /** Undefined while the attributes stay as they were. */
  async function save(): Promise<string | undefined> {
    if (!context.value || !canEdit.value || !isChanged.value) return undefined;
    const { path: of, version } = context.value;
    const { mode, readOnly, hidden } = fields;
    const attributes = form.value === 'posix' ? { mode: Number.parseInt(mode, 8) } : { readOnly, hidden };
    isSaving.value = true;
    errors.change = '';
    const request = { requestId: crypto.randomUUID(), path: of, version, attributes };
    const answer = await ask(window.localFile.updateAttributes(request));
    if (!answer) return undefined;
    isSaving.value = false;
    if (answer.ok) return answer.data.path;
    errors.change = codeOf(answer, UNKNOWN);
    if (errors.change === 'LOCAL_FILE_CHANGED') isCurrent.value = false;
    return undefined;
  }

  return {
    ...{
      path,
      entry,
      fields,
      form,
      errors,
      isWaiting,
      isSaving,
      isModeValid,
      isChanged,
      isUncertain,
      canEdit,
    },
    hasContext: computed(() => context.value !== undefined),
    isCurrent,
    isReplaced,
    open(of: string): void {
      if (isSaving.value) return;
      close();
      path.value = of;
      void load();
    },
    ...{ load, save, close },
  };
}
