import { t } from '../../locales';
import { askToConfirm } from '../../widgets/dialogs/confirm_dialog';

/** In characters. Nobody reads on, and the page would draw a megabyte for seconds. */
const LONGEST_SHOWN = 10_000;

const LINE_END = /\r\n|\r|\n/;

export const hasSeveralLines = (text: string) => LINE_END.test(text);

/**
 * For whoever can't tell a paste from keys: each line would run at once, also one that a page has put unseen into what
 * was copied.
 */
export async function mayBeTyped(text: string): Promise<boolean> {
  if (!hasSeveralLines(text)) return true;
  const lines = text.split(LINE_END);
  return askToConfirm({
    title: t('terminal.paste.title', { lines: lines.at(-1) ? lines.length : lines.length - 1 }),
    txt: t('terminal.paste.warning'),
    txt1: text.length > LONGEST_SHOWN ? `${text.slice(0, LONGEST_SHOWN)}…` : text,
    okText: t('word.paste'),
    width: 520,
  });
}
