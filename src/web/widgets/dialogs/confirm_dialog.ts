import { createApp, h, ref, type VNode } from 'vue';
import { kitLocale, t } from '../../locales';
import ConfirmDialog, { type Question } from './ConfirmDialog.vue';

const CLOSING_ANIMATION = 300;

/** What stands below the question; it may say yes itself. */
type Content = (confirm: () => void) => VNode;

/**
 * Asks a yes-or-no question. Resolves with true on yes; every other answer rejects with exactly false, so
 * that a caller can tell a refusal from a failure of its own.
 */
export function confirmDialog(question: Question, content?: Content): Promise<true> {
  return new Promise((resolve, reject) => {
    const show = ref(true);
    const container = document.body.appendChild(document.createElement('div'));

    function answer(confirmed: boolean): void {
      if (!show.value) return;
      show.value = false;
      if (confirmed) resolve(true);
      else reject(false);
      setTimeout(() => {
        app.unmount();
        container.remove();
      }, CLOSING_ANIMATION);
    }

    const app = createApp(() =>
      h(
        ConfirmDialog,
        {
          ...question,
          title: question.title || t('dialog.tips'),
          okText: question.okText || t('word.ok'),
          cancelText: question.cancelText || t('word.cancel'),
          show: show.value,
          onConfirmCancel: answer,
        },
        content && { default: () => content(() => answer(true)) },
      ),
    );
    app.use(kitLocale).mount(container);
  });
}

/** The same for whoever only goes on after a yes. */
export function askToConfirm(question: Question, content?: Content): Promise<boolean> {
  return confirmDialog(question, content).catch(() => false);
}
