import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import './emulator.css';
import type { TerminalFont } from '../../../rules/terminal_theme';
import { READABLE_CONTRAST, terminalFontOptions } from '../../stores/terminal_look';
import { useTerminalThemeStore } from '../../stores/terminal_theme';
import { boundMarks } from './bounded_marks';
import { boundRepeats } from './bounded_repeats';
import { countCellsAsServersDo } from './character_widths';
import { followLinks } from './links';
import { RestingCursor } from './resting_cursor';
import { ScreenReader } from './screen_reader';
import { shareSelection } from './system_selection';

/** With this many lines, even a long build or log can be read from its start. */
const SCROLLBACK_LINES = 10_000;

/** Creates a terminal in this device's colours that isn't on screen yet. */
export function createTerminalEmulator(font: TerminalFont): Terminal {
  const emulator = new Terminal({
    ...terminalFontOptions(font),
    theme: useTerminalThemeStore().resolvedColors,
    cursorStyle: 'block',
    minimumContrastRatio: READABLE_CONTRAST,
    scrollback: SCROLLBACK_LINES,
    // Needed to set the widths of characters.
    allowProposedApi: true,
    // The emulator would log each unknown byte of a binary file, which takes longer than everything else, and
    // is no error of this program.
    logLevel: 'off',
  });
  countCellsAsServersDo(emulator);
  boundRepeats(emulator);
  boundMarks(emulator);
  followLinks(emulator);
  shareSelection(emulator);
  emulator.loadAddon(new RestingCursor());
  emulator.loadAddon(new ScreenReader());
  return emulator;
}
