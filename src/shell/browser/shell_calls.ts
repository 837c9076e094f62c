import { SHELL_CHANNELS } from '../../bridge/setup';
import type { GripMove } from '../../bridge/window_grip';
import { say } from '../../common/say';
import type { ServiceResult } from '../../types/service_result';
import type { ShellContents } from '../types';
import type { BrowserContents } from './contents';
import type { PageSocket } from './page_socket';
import type { BrowserWindow } from './window';

/** The parts of the shell that the bridge in the page calls. */
export interface BridgeCalls {
  openUrl(address: string): Promise<void>;
  runAccelerator(accelerator: string): void;
  windowOf(contents: ShellContents): BrowserWindow | undefined;
}

export function answerBridge(socket: PageSocket, calls: BridgeCalls): void {
  socket.handle(SHELL_CHANNELS.openUrl, async (_event, address): Promise<ServiceResult> => {
    try {
      await calls.openUrl(String(address));
      return { ok: true, data: null };
    } catch {
      return { ok: false, error: say('LINK_NOT_OPENED') };
    }
  });
  socket.handle(SHELL_CHANNELS.filePath, ({ sender }, slot) =>
    filePath(sender as BrowserContents, String(slot)),
  );
  socket.handle(SHELL_CHANNELS.accelerator, (_event, accelerator) =>
    calls.runAccelerator(String(accelerator)),
  );
  socket.handle(SHELL_CHANNELS.grip, ({ sender }, move) => calls.windowOf(sender)?.follow(move as GripMove));
  socket.handle(SHELL_CHANNELS.paste, ({ sender }) => calls.windowOf(sender)?.watchPaste());
  socket.handle(SHELL_CHANNELS.toggleMaximize, ({ sender }) => calls.windowOf(sender)?.toggleMaximize());
}

/**
 * The path of a file that the person has dropped on the page. The page can't read it, but the browser tells
 * it through the debugging pipe.
 */
async function filePath(contents: BrowserContents, variable: string): Promise<ServiceResult<string>> {
  try {
    const path = await contents.filePath(variable);
    return path ? { ok: true, data: path } : { ok: false, error: say('DROPPED_PATH_UNKNOWN') };
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : String(error) };
  }
}
