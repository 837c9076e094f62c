import { t } from '../locales';
import { showErrorToast, showSuccessToast } from './toasts';

/** A byte of a name that is no UTF-8, which a text can't hold. */
const LONE_SURROGATE = /[\ud800-\udfff]/u;

/** Puts a text on the system's clipboard and says whether that worked. */
export async function copyText(text: string): Promise<void> {
  if (LONE_SURROGATE.test(text)) return showErrorToast(t('global.noText'));
  try {
    await navigator.clipboard.writeText(text);
    showSuccessToast(t('word.copied'));
  } catch {
    showErrorToast(t('global.errCopy'));
  }
}
