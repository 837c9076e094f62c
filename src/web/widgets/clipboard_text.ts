import { t } from '../locales';

/**
 * Milliseconds to wait for the clipboard. The program that has copied gives its text at once, or no longer
 * answers.
 */
const LONGEST_WAIT = 2000;

/** The clipboard's text. Throws when no program provides one. */
export async function readClipboardText(): Promise<string> {
  let timer: number | undefined;
  const late = new Promise<never>((_, fail) => {
    timer = window.setTimeout(() => fail(new Error(t('global.clipboardSilent'))), LONGEST_WAIT);
  });
  try {
    return await Promise.race([navigator.clipboard.readText(), late]);
  } finally {
    clearTimeout(timer);
  }
}
