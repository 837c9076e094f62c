import type { LocalTerminalEvent } from '../../../types/local_terminal';
import { createEventHub } from '../session/event_hub';

let installed = false;

/** What happens in this machine's terminals, all of them together. */
export const localTerminalEventHub = createEventHub<LocalTerminalEvent>(() => {
  if (installed) return;
  installed = true;
  window.local_terminal_callbacks.on(localTerminalEventHub.emit);
});
