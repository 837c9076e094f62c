import { t } from '../locales';
import { showErrorToast, showSuccessToast } from './toasts';

/** Puts a text on the system's clipboard and says whether that worked. */
export async function copyText(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
    showSuccessToast(t('word.copied'));
  } catch {
    showErrorToast(t('global.errCopy'));
  }
}
