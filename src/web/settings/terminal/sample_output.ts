import { t } from '../../locales';

const PROMPT = 'user@server';
/** The index of the line that is selected in the preview. */
export const SELECTED_LINE = 3;

/** Resets the emulator. As part of the output, this takes effect after everything that was written before. */
const RESET = '\x1bc';
/**
 * Makes the emulator show its cursor although it doesn't have the focus. The sequence leaves the alternate
 * screen, which was never in use.
 */
const SHOW_CURSOR = '\x1b[?47l';

const SEQUENCE = /[^\r\n -~\u00a0-\uffff](?:c|\[[\d;?]*[a-zA-Z])/g;
/** Characters that are two cells wide. */
const WIDE = /[\u1100-\uffff]/g;

const colored = (code: number, text: string) => `\x1b[${code}m${text}\x1b[0m`;

export const cellsOf = (text: string) => text.replaceAll(WIDE, '  ').length;

/** How many rows each sample line takes in a terminal with this many columns. */
export function sampleRows(cols: number): number[] {
  return sampleOutput()
    .replaceAll(SEQUENCE, '')
    .split('\r\n')
    .map((line) => Math.ceil(cellsOf(line) / cols));
}

/** Sample lines as programs print them. Together they use every colour of a theme. */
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
    // The cursor stands on a letter, so that both of its colours are visible.
    `${PROMPT}:~$ echo preview\x1b[12D`,
  ].join('\r\n');
}
