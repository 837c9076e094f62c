import { createApp, h, ref, type VNode } from 'vue';
import { kitLocale, t } from '../../locales';
import ConfirmDialog, { type Question } from './ConfirmDialog.vue';

const CLOSING_ANIMATION = 300;

/** More content below the question. It may answer yes by itself. */
type Content = (confirm: () => void) => VNode;
type Answer = boolean | 'discard';

/** Shows a question. When `signal` is aborted, the question closes and the answer is no. */
function ask(question: Question, content?: Content, signal?: AbortSignal): Promise<Answer> {
  return new Promise((resolve) => {
    const show = ref(true);
    const container = document.body.appendChild(document.createElement('div'));

    function answer(given: Answer): void {
      if (!show.value) return;
      show.value = false;
      resolve(given);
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
          onDiscard: () => answer('discard'),
        },
        content && { default: () => content(() => answer(true)) },
      ),
    );
    app.use(kitLocale).mount(container);
    signal?.addEventListener('abort', () => answer(false));
  });
}

/**
 * Asks a yes-or-no question. Resolves with true on yes; every other answer rejects with exactly false, so
 * that a caller can tell a refusal from a failure of its own.
 */
export async function confirmDialog(question: Question, content?: Content): Promise<true> {
  return (await ask(question, content)) === true || Promise.reject(false);
}

/** Asks a yes-or-no question, and gives true only for yes. */
export async function askToConfirm(
  question: Question,
  content?: Content,
  signal?: AbortSignal,
): Promise<boolean> {
  return (await ask(question, content, signal)) === true;
}

/**
 * Asks again if the question has changed while it was open, so that a yes covers only what the person saw.
 */
export async function askAsItIs(questionNow: () => Question): Promise<boolean> {
  const question = questionNow();
  if (!(await askToConfirm(question))) return false;
  return JSON.stringify(questionNow()) === JSON.stringify(question) || askAsItIs(questionNow);
}

/** Asks what to do with unsaved changes. False means that everything stays as it is. */
export async function askToSave(question: Question): Promise<'save' | 'discard' | false> {
  const answer = await ask({
    ...question,
    okText: t('word.save'),
    discardText: t('localWorkspace.files.editor.discard'),
  });
  return answer === true ? 'save' : answer;
}
