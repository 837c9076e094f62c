import { watch } from 'vue';
import { useLocalWorkspaceStore } from '../stores/local_workspace';
import { usePaneLayoutTree } from '../stores/pane_layout_tree';
import { useTerminalStore } from '../stores/terminal';

/** The servers, tabs and panes that are open, without their sessions, which the main process keeps. */
function readWorkspace() {
  const { serverList, serverKey, activeResource, localResourceOpened } = useTerminalStore();
  const { tabs, activeTabId, panes } = useLocalWorkspaceStore();
  return {
    layouts: usePaneLayoutTree().readAll(),
    servers: { serverList, serverKey, activeResource, localResourceOpened },
    // The files of a tab aren't included: they open again in their last folder.
    local: { tabs, activeTabId, panes },
  };
}

/**
 * Restores what was open before the page was loaded again, and from then on reports each change to the main
 * process. True if the page before has crashed.
 */
export async function takeOverWorkspace(): Promise<boolean> {
  const left = await window.workspace.takeOver();
  const state = left.ok && left.data.state;
  if (state) {
    const { layouts, servers, local } = JSON.parse(state) as ReturnType<typeof readWorkspace>;
    usePaneLayoutTree().restoreAll(layouts);
    Object.assign(useLocalWorkspaceStore(), local);
    Object.assign(useTerminalStore(), servers);
  }
  watch(
    () => JSON.stringify(readWorkspace()),
    (text) => void window.workspace.keep(text),
  );
  return left.ok && left.data.hasCrashed;
}
