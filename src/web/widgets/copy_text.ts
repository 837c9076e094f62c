import { t } from '../locales';
import { showErrorToast, showSuccessToast } from './toasts';

/** Puts a text on the system's clipboard and says whether that worked. */
export async function copyText(text: string): Promise<void> {
  // File names can hold bytes that are not valid UTF-8, which can't be copied as text.
  if (!text.isWellFormed()) return showErrorToast(t('global.noText'));
  try {
    await navigator.clipboard.writeText(text);
    showSuccessToast(t('word.copied'));
  } catch {
    showErrorToast(t('global.errCopy'));
  }
}
