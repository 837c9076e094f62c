import { nextTick, ref, watch } from 'vue';
import { t } from '../../locales';
import { confirmDialog } from '../../widgets/dialogs/confirm_dialog';
import { showErrorToast, showSuccessToast } from '../../widgets/toasts';
import { isFocusLost } from './use_panel_focus';

interface PanelWork {
  /** What the panel shows. When this changes, everything that was asked before is called off. */
  view: () => unknown;
  /** The text for a failure that has none of its own. */
  failureText: () => string;
  /** Moves the keyboard focus to the panel. */
  focus: () => void;
}

/** Questions of a panel of transfers, and what it does once the person has agreed: one thing at a time. */
export function usePanelWork({ view, failureText, focus }: PanelWork) {
  const isAsking = ref(false);
  const isClearing = ref(false);
  let shown = AbortSignal.abort();
  watch(
    view,
    (now, _, onCleanup) => {
      const showing = new AbortController();
      if (!now) showing.abort();
      onCleanup(() => showing.abort());
      shown = showing.signal;
    },
    { immediate: true, flush: 'sync' },
  );

  async function ask(title: string, txt: string): Promise<boolean> {
    const signal = shown;
    if (signal.aborted || isAsking.value) return false;
    isAsking.value = true;
    try {
      await confirmDialog({ title, txt, okText: title });
      return !signal.aborted;
    } catch (refusal) {
      if (refusal !== false && !signal.aborted) showErrorToast(failureText());
      return false;
    } finally {
      isAsking.value = false;
    }
  }

  /** Clears records one after the other, and says how many could be cleared. */
  async function clearAll<Task>(
    tasks: Task[],
    question: { title: string; txt: string },
    clearOne: (task: Task) => Promise<boolean>,
    { currentTarget: button }: MouseEvent,
  ): Promise<void> {
    const signal = shown;
    if (tasks.length === 0 || isClearing.value) return;
    isClearing.value = true;
    if (await ask(question.title, question.txt)) {
      let cleared = 0;
      for (const task of tasks) if (!signal.aborted && (await clearOne(task))) cleared += 1;
      if (!signal.aborted) tell(cleared, tasks.length - cleared);
    }
    isClearing.value = false;
    await nextTick();
    if (signal.aborted || !isFocusLost()) return;
    if (button instanceof HTMLButtonElement && button.isConnected && !button.disabled) button.focus();
    else focus();
  }

  return {
    isAsking,
    isClearing,
    /** Whether nothing else may begin and the panel has to stay open. */
    isBusy: () => isAsking.value || isClearing.value,
    /** Gives a signal that is aborted when the panel shows something else. */
    watchView: () => shown,
    ask,
    clearAll,
  };
}

function tell(cleared: number, remaining: number): void {
  if (remaining > 0) showErrorToast(t('localWorkspace.transfer.batchClearPartial', { cleared, remaining }));
  else showSuccessToast(t('localWorkspace.transfer.batchClearSucceeded', { count: cleared }));
}
