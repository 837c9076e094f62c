import { localIpcAuthority } from '../../src/class/page_document/caller';
import { common } from '../../src/common/common';
import { getLocalIpcContext, prepareLocalIpcContext } from '../../src/core/local_ipc_context';
import type { LocalIpcContext } from '../../src/types/local_ipc_context';
import { RecordingShell } from './recording_shell';

const PAGE = 'http://localhost:3008/';

/** The program's page for the domains that work for it, on a desktop that only notes what it is asked. */
export class PageDocument {
  readonly shell: RecordingShell;
  readonly #contents;
  /** Who the present document is. */
  owner!: LocalIpcContext;

  constructor(userData: string) {
    this.shell = new RecordingShell({ userData });
    const window = this.shell.createWindow({} as never);
    this.#contents = window.contents;
    common.shell = this.shell;
    common.mainWindow = window;
    prepareLocalIpcContext(window.contents, PAGE);
    this.reload();
  }

  /** Another document takes this one's place. */
  reload(): void {
    this.#contents.navigate(PAGE);
    const event = { sender: this.#contents, senderFrame: this.#contents.mainFrame };
    this.owner = getLocalIpcContext(event) as LocalIpcContext;
  }

  close(): void {
    localIpcAuthority.beginNavigation(this.#contents.id);
    common.shell = null;
    common.mainWindow = null;
  }
}
