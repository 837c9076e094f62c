import type { Terminal } from '@xterm/xterm';
import { openOutside } from '../../calls';

/**
 * Opens the links that programs mark as such in the system's browser. Their text may say anything, so the
 * pointer shows where they lead, and a click that only selects or gives the focus follows none.
 */
export function followLinks(emulator: Terminal): void {
  const tell = (address: string) => {
    if (emulator.element) emulator.element.title = address;
  };
  emulator.options.linkHandler = {
    activate({ ctrlKey, metaKey }, address) {
      if (ctrlKey || metaKey) void openOutside(address);
    },
    hover: (_event, address) => tell(address),
    leave: () => tell(''),
  };
}
