import type { Terminal } from '@xterm/xterm';
import { openOutside } from '../../calls';

/**
 * Opens links that programs mark as such in the system's browser. Their text may say anything, so the address
 * shows at the pointer, and only a click with Ctrl or Cmd follows a link: others may just select text or give
 * the focus.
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
