import { computed, reactive, ref, shallowRef } from 'vue';
import type { LocalFileEntry } from '../../../types/local_file';
import type { LocalFileMutationContext } from '../../../types/local_file_editing';
import { codeOf } from '../../failure';
import { useNewestAnswer } from '../../use_newest_answer';

const UNKNOWN = 'LOCAL_OPERATION_OUTCOME_UNKNOWN';

/** Whether the same attributes can be changed, so that what the person has entered still makes sense. */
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

/** Everything that is known of one file on this machine, and its attributes while they are being changed. */
export function useAttributes() {
  const { ask, forget, isWaiting } = useNewestAnswer();
  const path = ref('');
  const entry = shallowRef<LocalFileEntry>();
  const context = shallowRef<LocalFileMutationContext>();
  const fields = reactive({ mode: '', readOnly: false, hidden: false });
  const isSaving = ref(false);
  /** Whether `context` is as new as the last reading. */
  const isCurrent = ref(false);
  /** Whether the path now has another kind of file, so that what was entered makes no sense any more. */
  const isReplaced = ref(false);
  /** Error codes: `entry` when the file can't be shown, `change` when it can't be changed. */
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

  /**
   * Reads the file again, and keeps what was entered. That may then be saved even though the file has
   * changed.
   */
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

  /** Saves the attributes. Undefined when they stay as they were. */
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
