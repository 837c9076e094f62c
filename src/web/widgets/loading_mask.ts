import { createApp } from 'vue';
import LoadingMask from './LoadingMask.vue';

let removeMask: (() => void) | undefined;

/** Covers the window and holds all input back, until the next `hideLoadingMask`, however many shows came before. */
export async function showLoadingMask(): Promise<void> {
  await hideLoadingMask();
  const container = document.body.appendChild(document.createElement('div'));
  const mask = createApp(LoadingMask);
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

/** Covers the window for as long as the work takes. */
export async function whileMasked<T>(work: () => Promise<T>): Promise<T> {
  await showLoadingMask();
  try {
    return await work();
  } finally {
    await hideLoadingMask();
  }
}
