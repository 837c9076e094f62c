import { localIpcAuthority } from '../class/page_document/caller';
import { common } from '../common/common';
import type { InvokeEvent, ShellContents } from '../shell/types';
import type { LocalIpcContext } from '../types/local_ipc_context';

const followed = new WeakSet<ShellContents>();

/** Call this right before every load of the page, with the exact address. */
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
 * The trusted page document that has made a call, or null. The frame objects themselves are compared, since a
 * child frame may have the same address as the page.
 */
export function getLocalIpcContext({ sender, senderFrame }: InvokeEvent): LocalIpcContext | null {
  const window = common.mainWindow;
  if (!window || window.isDestroyed() || sender.isDestroyed()) return null;
  if (sender !== window.contents || !senderFrame || senderFrame !== sender.mainFrame) return null;
  return localIpcAuthority.getContext(sender.id, senderFrame.url);
}
