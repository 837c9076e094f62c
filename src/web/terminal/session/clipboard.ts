import { errorText } from '../../failure';
import { t } from '../../locales';
import { readClipboardText } from '../../widgets/clipboard_text';
import { showErrorToast } from '../../widgets/toasts';

function report(error: unknown): void {
  showErrorToast(errorText(error));
}

/**
 * Returns the clipboard's text. If there is none or it can't be read, the person is told, and the result is
 * empty.
 */
export async function readClipboard(): Promise<string> {
  try {
    const text = await readClipboardText();
    if (!text) showErrorToast(t('global.clipboardEmpty'));
    return text;
  } catch (error) {
    report(error);
    return '';
  }
}

/** Copies a text. If that fails, the person is told, and the result is false. */
export async function writeClipboard(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch (error) {
    report(error);
    return false;
  }
}
