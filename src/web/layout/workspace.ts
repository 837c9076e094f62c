import { watch } from 'vue';
import { useLocalWorkspaceStore } from '../stores/local_workspace';
import { usePaneLayoutTree } from '../stores/pane_layout_tree';
import { useTerminalStore } from '../stores/terminal';

/** What is open of servers and of this machine. The sessions themselves belong to the program. */
function readWorkspace() {
  const { serverList, serverKey, activeResource, localResourceOpened } = useTerminalStore();
  const { tabs, activeTabId, panes } = useLocalWorkspaceStore();
  return {
    layouts: usePaneLayoutTree().readAll(),
    servers: { serverList, serverKey, activeResource, localResourceOpened },
    // Files begin anew where they were last.
    local: { tabs, activeTabId, panes },
  };
}

/**
 * Opens what an earlier page had open, and from then on tells the program of each change. True when
 * that page has crashed.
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
