import { localIpcAuthority } from '../class/page_document/caller';
import { common } from '../common/common';
import type { InvokeEvent, ShellContents } from '../shell/types';
import type { LocalIpcContext } from '../types/local_ipc_context';

const followed = new WeakSet<ShellContents>();

/** To be called right before every load of the page, with the exact address that is about to be loaded. */
export function prepareLocalIpcContext(contents: ShellContents, rendererURL: string): void {
  const { id } = contents;
  localIpcAuthority.prepare(id, rendererURL);
  if (followed.has(contents)) return;
  followed.add(contents);
  contents.on('navigation-started', ({ mainFrame, sameDocument }) => {
    if (mainFrame && !sameDocument) localIpcAuthority.beginNavigation(id);
  });
  contents.on('committed', (url) => localIpcAuthority.commit(id, url));
  contents.on('navigated-in-page', (url) => localIpcAuthority.navigateInPage(id, url));
  contents.on('renderer-gone', () => localIpcAuthority.invalidate(id));
  contents.once('destroyed', () => localIpcAuthority.invalidate(id));
}

/**
 * The trusted caller behind a call, or null. The very objects are compared: a child frame may show
 * the same address as the page.
 */
export function getLocalIpcContext({ sender, senderFrame }: InvokeEvent): LocalIpcContext | null {
  const window = common.mainWindow;
  if (!window || window.isDestroyed() || sender.isDestroyed()) return null;
  if (sender !== window.contents || !senderFrame || senderFrame !== sender.mainFrame) return null;
  return localIpcAuthority.getContext(sender.id, senderFrame.url);
}
