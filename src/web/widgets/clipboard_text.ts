import { t } from '../locales';

/** In milliseconds. The program that has copied hands its text over at once, or no longer answers. */
const LONGEST_WAIT = 2000;

/** The clipboard's text; fails when nobody hands one over. */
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
