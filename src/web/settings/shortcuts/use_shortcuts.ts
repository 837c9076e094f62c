import { computed, ref, shallowRef } from 'vue';
import type { ShortcutAction } from '../../../rules/shortcuts_registry';
import type { ServiceFailure, ServiceResult } from '../../../types/service_result';
import { giveFocusBack } from '../../focus/places';
import { t } from '../../locales';
import { reloadShortcuts, type Shortcuts } from '../../shortcut_resolver';
import { onRecordsChange } from '../../stores/live_records';
import { showErrorToast } from '../../widgets/toasts';

/** What an action's last change has met. */
export type ShortcutNotice =
  | { kind: 'conflict'; action: ShortcutAction; binding: string; holder: ShortcutAction }
  | { kind: 'shadow'; action: ShortcutAction; meaning: string };

const REFUSALS = {
  'needs-modifier': 'setting.shortcuts.errors.needsModifier',
  'invalid-key': 'setting.shortcuts.errors.invalidKey',
  'not-rebindable': 'setting.shortcuts.errors.notRebindable',
  'unknown-action': 'setting.shortcuts.errors.unknownAction',
} as const;

/**
 * The shortcuts in force and the ways to change them, one change at a time. Which keys an action may have is
 * the service's to say. Open terminals follow each change at once, as it is read anew through their resolver.
 */
export function useShortcuts() {
  const shortcuts = shallowRef<Shortcuts>();
  const notice = shallowRef<ShortcutNotice>();
  /** The action that is being changed. */
  const changing = ref<string | 'all'>();

  async function load(): Promise<void> {
    shortcuts.value = await reloadShortcuts();
  }
  void load();
  onRecordsChange('settings', load);

  const findAction = (id: string) => shortcuts.value?.registry.find((action) => action.id === id);

  /** Runs one change alone; the notice of the one before has been read by then. */
  async function change<T>(
    id: string,
    call: () => Promise<ServiceResult<T>>,
    refused: (failure: ServiceFailure) => void = tellRefusal,
  ): Promise<T | undefined> {
    changing.value = id;
    const result = await call();
    if (result.ok) await load();
    else refused(result);
    changing.value = undefined;
    return result.ok ? result.data : undefined;
  }

  async function bind(action: ShortcutAction, binding: string): Promise<void> {
    if (changing.value) return;
    notice.value = undefined;
    const set = () => window.settings.setShortcut(action.id, binding);
    const saved = await change(action.id, set, (failure) => {
      const holder = failure.code === 'conflict' && findAction(failure.error);
      if (holder) notice.value = { kind: 'conflict', action, binding, holder };
      else tellRefusal(failure);
    });
    if (saved?.shadowed) notice.value = { kind: 'shadow', action, meaning: saved.shadowed };
  }

  /** Takes the binding away from the action that has it. */
  async function takeOver(): Promise<void> {
    const conflict = notice.value;
    if (changing.value || conflict?.kind !== 'conflict') return;
    const { action, binding, holder } = conflict;
    const freed = await change(action.id, () => window.settings.setShortcut(holder.id, null));
    if (freed) await bind(action, binding);
  }

  async function reset(id: string | 'all'): Promise<void> {
    if (changing.value) return;
    notice.value = undefined;
    const { settings } = window;
    await change<unknown>(id, () =>
      id === 'all' ? settings.resetAllShortcuts() : settings.resetShortcut(id),
    );
    // A busy button can't keep it.
    void giveFocusBack();
  }

  return {
    shortcuts,
    platform: computed(() => shortcuts.value?.platform ?? 'win32'),
    notice,
    changing,
    bind,
    takeOver,
    reset,
  };
}

function tellRefusal({ code, error }: ServiceFailure): void {
  if (code === 'reserved') showErrorToast(t('setting.shortcuts.errors.reserved', { meaning: error }));
  else if (isRefusal(code)) showErrorToast(t(REFUSALS[code]));
  else showErrorToast(t('setting.shortcuts.errors.failed', { message: error }));
}

function isRefusal(code: unknown): code is keyof typeof REFUSALS {
  return typeof code === 'string' && Object.hasOwn(REFUSALS, code);
}
