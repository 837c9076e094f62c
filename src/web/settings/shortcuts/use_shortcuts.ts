import { computed, ref, shallowRef } from 'vue';
import type { ShortcutAction } from '../../../rules/shortcuts_registry';
import type { ServiceFailure, ServiceResult } from '../../../types/service_result';
import { giveFocusBack } from '../../focus/places';
import { t } from '../../locales';
import { reloadShortcuts, type Shortcuts } from '../../shortcut_resolver';
import { onRecordsChange } from '../../stores/live_records';
import { showErrorToast } from '../../widgets/toasts';

/** A problem with the last change: another action has these keys, or they also mean something else. */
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
 * The present shortcuts and how to change them, one change at a time. The main process decides which keys an
 * action may have. Open terminals follow each change at once.
 */
export function useShortcuts() {
  const shortcuts = shallowRef<Shortcuts>();
  const notice = shallowRef<ShortcutNotice>();
  /** The id of the action that is being changed. */
  const changing = ref<string | 'all'>();

  async function load(): Promise<void> {
    shortcuts.value = await reloadShortcuts();
  }
  void load();
  onRecordsChange('settings', load);

  const findAction = (id: string) => shortcuts.value?.registry.find((action) => action.id === id);

  /** Runs one change, and reads the shortcuts again. */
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

  /** Gives the keys to the new action and removes them from the one that has them. */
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
    // The button was disabled while it was busy, and has lost the focus.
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
