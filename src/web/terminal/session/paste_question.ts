import { t } from '../../locales';
import { askToConfirm } from '../../widgets/dialogs/confirm_dialog';

/** In characters. Nobody reads further, and the page would take seconds to draw a megabyte. */
const LONGEST_SHOWN = 10_000;

const LINE_END = /\r\n|\r|\n/;

export const hasSeveralLines = (text: string) => LINE_END.test(text);

/**
 * Asks before a text of several lines is pasted into a program that can't tell a paste from keys. Each line
 * would run at once, even one that a web page has hidden in the copied text.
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
