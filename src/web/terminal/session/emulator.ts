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

/** A long build or log can still be read from its start. */
const SCROLLBACK_LINES = 10_000;

/** A terminal in the colours of this device, not yet on screen. */
export function createTerminalEmulator(font: TerminalFont): Terminal {
  const emulator = new Terminal({
    ...terminalFontOptions(font),
    theme: useTerminalThemeStore().resolvedColors,
    cursorStyle: 'block',
    minimumContrastRatio: READABLE_CONTRAST,
    scrollback: SCROLLBACK_LINES,
    // For the widths of characters.
    allowProposedApi: true,
    // A binary file on the screen is no error of ours, and to write down each of its bytes takes longer than all else.
    logLevel: 'off',
  });
  countCellsAsServersDo(emulator);
  boundRepeats(emulator);
  boundMarks(emulator);
  followLinks(emulator);
  emulator.loadAddon(new RestingCursor());
  emulator.loadAddon(new ScreenReader());
  return emulator;
}
