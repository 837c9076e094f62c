import type { Terminal } from '@xterm/xterm';

/**
 * Gives the whole selected text to the system on Linux, where the middle button pastes it. The emulator does
 * so at each movement of the mouse, but not while it scrolls by itself, so that only a part would be pasted.
 */
export function shareSelection(emulator: Terminal): void {
  if (!navigator.platform.startsWith('Linux')) return;
  emulator.onSelectionChange(() => {
    const text = emulator.getSelection();
    if (!text || !emulator.textarea) return;
    emulator.textarea.value = text;
    emulator.textarea.select();
  });
}
