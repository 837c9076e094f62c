import { t } from '../../locales';

const PROMPT = 'user@server';
/** The line whose selection the preview shows. */
export const SELECTED_LINE = 3;

/** In the stream of text, so that it comes after whatever was written before. */
const RESET = '\x1bc';
/** Leaving the second screen, on which it never was, makes the emulator show its cursor before it has the focus. */
const SHOW_CURSOR = '\x1b[?47l';

const SEQUENCE = /[^\r\n -~\u00a0-\uffff](?:c|\[[\d;?]*[a-zA-Z])/g;
/** Characters that take two cells. */
const WIDE = /[\u1100-\uffff]/g;

const colored = (code: number, text: string) => `\x1b[${code}m${text}\x1b[0m`;

export const cellsOf = (text: string) => text.replaceAll(WIDE, '  ').length;

/** How many rows each line takes in a terminal of that width. */
export function sampleRows(cols: number): number[] {
  return sampleOutput()
    .replaceAll(SEQUENCE, '')
    .split('\r\n')
    .map((line) => Math.ceil(cellsOf(line) / cols));
}

/** Lines as programs print them, which between them use every colour of a theme. */
export function sampleOutput(): string {
  const ansi = (from: number, first: number) =>
    Array.from({ length: 8 }, (_, at) => colored(from + at, ` ${first + at} Aa `)).join('');
  return [
    `${RESET}${SHOW_CURSOR}${colored(32, PROMPT)}:~$ ls -la`,
    `${colored(34, 'documents/')}  ${colored(36, 'app.log')}  README.md`,
    `${colored(32, '+ added line')}  ${colored(31, '- removed line')}`,
    t('terminalTheme.previewSample'),
    ansi(30, 0),
    ansi(90, 8),
    `${colored(33, '[WARN]')} ${t('terminalTheme.previewWarning')}`,
    `${colored(31, '[ERROR]')} ${t('terminalTheme.previewError')}`,
    // The cursor stands on a letter, which shows its two colours.
    `${PROMPT}:~$ echo preview\x1b[12D`,
  ].join('\r\n');
}
