import { errorText } from '../../failure';
import { t } from '../../locales';
import { readClipboardText } from '../../widgets/clipboard_text';
import { showErrorToast } from '../../widgets/toasts';

function report(error: unknown): void {
  showErrorToast(errorText(error));
}

/** Empty, and said so, when there is no text to be had. */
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

/** False, and said so, when it takes none. */
export async function writeClipboard(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch (error) {
    report(error);
    return false;
  }
}
