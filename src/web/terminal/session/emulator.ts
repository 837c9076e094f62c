import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import type { TerminalFont } from '../../../class/settings/terminal_theme';
import { useTerminalThemeStore } from '../../stores/terminal_theme';
import { terminalFontOptions } from '../theme';

/** A terminal in the colours of this device, not yet on screen. */
export function createTerminalEmulator(readOnly: boolean, font: TerminalFont): Terminal {
  return new Terminal({
    ...terminalFontOptions(font),
    theme: useTerminalThemeStore().resolvedColors,
    convertEol: true,
    disableStdin: readOnly,
    cursorStyle: 'block',
    cursorBlink: true,
  });
}
