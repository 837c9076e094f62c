import { usePaneLayoutTree } from '../../stores/pane_layout_tree';
import { CommandScope } from '../../stores/terminal_command';
import type { PaneHandle } from '../pane/pane_handle';
import { allPanes, serverPanes } from '../pane/pane_registry';

interface CommandRequest {
  /** One of `CommandScope`; among this machine's terminals 1 means the tab. */
  scope: number;
  activePaneId: string;
  serverKey: string;
  /** For terminals on this machine. */
  local?: { resourceId: string; tabId: string };
}

/** The terminals that get a command. Those on servers and those on this machine never mix. */
export function selectCommandTargetPanes(request: CommandRequest): PaneHandle[] {
  const { scope, activePaneId, serverKey, local } = request;
  if (local) return localTargets(scope, activePaneId, local);
  if (scope === CommandScope.pane) {
    return serverPanes(serverKey).filter(({ paneId }) => paneId === activePaneId);
  }
  return scope === CommandScope.server
    ? serverPanes(serverKey)
    : allPanes().filter(({ resource }) => resource?.kind !== 'local');
}

function localTargets(
  scope: number,
  activePaneId: string,
  { resourceId, tabId }: { resourceId: string; tabId: string },
): PaneHandle[] {
  const tabPanes = usePaneLayoutTree().listPaneIds(tabId);
  return allPanes().filter((pane) => {
    if (pane.resource?.resourceId !== resourceId || pane.isReady?.() === false) return false;
    if (scope === CommandScope.pane) return pane.paneId === activePaneId;
    return scope !== CommandScope.server || tabPanes.includes(pane.paneId);
  });
}
