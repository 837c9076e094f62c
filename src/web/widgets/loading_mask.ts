import { createApp, h, type Ref, ref } from 'vue';
import { t } from '../locales';
import LoadingMask from './LoadingMask.vue';
import { showErrorToast } from './toasts';

let removeMask: (() => void) | undefined;

/**
 * Covers the window and holds all input back, until the next `hideLoadingMask`, however many shows came before.
 * The note says how far the work has come.
 */
export async function showLoadingMask(note?: Ref<string>): Promise<void> {
  await hideLoadingMask();
  const container = document.body.appendChild(document.createElement('div'));
  const mask = createApp(() => h(LoadingMask, { note: note?.value }));
  mask.mount(container);
  const { overflow } = document.body.style;
  document.body.style.overflow = 'hidden';
  removeMask = () => {
    mask.unmount();
    container.remove();
    document.body.style.overflow = overflow;
  };
}

export async function hideLoadingMask(): Promise<void> {
  removeMask?.();
  removeMask = undefined;
}

/** Covers the window for as long as the work takes, which may tell how far it has come. */
export async function whileMasked<T>(work: (tell: (note: string) => void) => Promise<T>): Promise<T> {
  const note = ref('');
  await showLoadingMask(note);
  try {
    return await work((text) => {
      note.value = text;
    });
  } finally {
    await hideLoadingMask();
  }
}

/** In milliseconds. Who saves or deletes something waits for it, but not with everything else that is open. */
const LONGEST_WAIT = 5000;

/**
 * Covers the window while a server is at work, which may take any time, or never answer: after a few seconds the
 * person is told so and has the window back, and `onLate` is called.
 */
export async function whileServerWorks<T>(work: () => Promise<T>, onLate = () => {}): Promise<T> {
  const working = work();
  let timer: number | undefined;
  const late = new Promise<void>((resolve) => {
    timer = window.setTimeout(() => {
      showErrorToast(t('global.serverStillWorks'));
      onLate();
      resolve();
    }, LONGEST_WAIT);
  });
  try {
    await whileMasked(() => Promise.race([working, late]));
  } finally {
    clearTimeout(timer);
  }
  return working;
}
