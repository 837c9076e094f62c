/*
 * Registers panes for two servers and for this machine once, then checks which of them
 * `selectCommandTargetPanes` picks for different scopes and active panes. The rows share these
 * panes and change none of them, so they can run in any order.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, test } from 'vitest';
import { usePaneLayoutTree } from '../../stores/pane_layout_tree';
import { registerPane } from '../pane/pane_registry';
import { selectCommandTargetPanes } from './command_targets';

// The layout store is used outside a component, so a Pinia has to be active first.
setActivePinia(createPinia());
const { focusedPaneId: paneInTab } = usePaneLayoutTree().ensureLayout('tab');
/**
 * The id in `paneInTab` comes from the layout store, so results are turned back into names before
 * they are compared.
 */
const names = new Map<string, string>();

function open(
  name: string,
  serverKey: string,
  local?: { ready: boolean },
  paneId = name,
  isFull = false,
): void {
  names.set(paneId, name);
  const nothing = () => {};
  registerPane({
    paneId,
    serverKey,
    ...(local && { resource: { kind: 'local', resourceId: serverKey } }),
    name: () => name,
    isReady: () => local?.ready ?? true,
    isFullScreen: () => isFull,
    takesLinesAsText: async () => isFull,
    writeXterm: async () => 'running',
    refit: nothing,
    focus: nothing,
    focusLatest: nothing,
  });
}
open('web 1', 'web');
open('web 2', 'web');
open('db', 'db');
// With `web 2` active, scope 2 leaves this one out because it fills the screen; as the active pane
// it is reached.
open('editor', 'db', undefined, 'editor', true);
// Registered under the layout's id, so scope 1 finds it in `tab`. `other shell` isn't in that
// layout, so it takes scope 2 to reach it.
open('shell', 'here', { ready: true }, paneInTab);
open('other shell', 'here', { ready: true });
open('ended shell', 'here', { ready: false });

const local = { resourceId: 'here', tabId: 'tab' };

test.each([
  [{ scope: 0, activePaneId: 'web 2', serverKey: 'web' }, ['web 2']],
  [{ scope: 0, activePaneId: 'db', serverKey: 'web' }, []],
  [{ scope: 0, activePaneId: paneInTab, serverKey: 'here' }, []],
  [{ scope: 1, activePaneId: 'web 2', serverKey: 'web' }, ['web 1', 'web 2']],
  [{ scope: 2, activePaneId: 'web 2', serverKey: 'web' }, ['web 1', 'web 2', 'db']],
  [{ scope: 1, activePaneId: 'editor', serverKey: 'db' }, ['db', 'editor']],
  [{ scope: 0, activePaneId: 'ended shell', serverKey: 'here', local }, []],
  [{ scope: 1, activePaneId: '', serverKey: 'here', local }, ['shell']],
  [{ scope: 2, activePaneId: '', serverKey: 'here', local }, ['shell', 'other shell']],
])('a command for %j reaches %j', (request, reached) => {
  expect(selectCommandTargetPanes(request).panes.map(({ paneId }) => names.get(paneId))).toEqual(reached);
});
