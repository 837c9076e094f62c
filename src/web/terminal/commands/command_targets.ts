import { usePaneLayoutTree } from '../../stores/pane_layout_tree';
import { CommandScope } from '../../stores/terminal_command';
import type { PaneHandle } from '../pane/pane_handle';
import { allPanes, serverPanes } from '../pane/pane_registry';

export interface CommandRequest {
  /** One of `CommandScope`. For this machine's terminals, `CommandScope.server` means the tab. */
  scope: number;
  activePaneId: string;
  serverKey: string;
  /** Given only when the command is for terminals on this machine. */
  local?: { resourceId: string; tabId: string };
}

/**
 * The terminals that get a command. Those on servers and those on this machine never mix. A program that fills the
 * screen would take the command for keys: only the terminal that the person looks at gets it all the same.
 */
export function selectCommandTargetPanes(request: CommandRequest): {
  panes: PaneHandle[];
  leftOut: PaneHandle[];
} {
  const meant = findMeant(request);
  const takes = (pane: PaneHandle) => pane.paneId === request.activePaneId || !pane.isFullScreen();
  return { panes: meant.filter(takes), leftOut: meant.filter((pane) => !takes(pane)) };
}

function findMeant({ scope, activePaneId, serverKey, local }: CommandRequest): PaneHandle[] {
  if (local) return localTargets(scope, activePaneId, local);
  // The focused terminal is a target even when it can't take the command, so that the person is told so.
  if (scope === CommandScope.pane) {
    return serverPanes(serverKey).filter(({ paneId }) => paneId === activePaneId);
  }
  const panes = scope === CommandScope.server ? serverPanes(serverKey) : allPanes();
  return panes.filter((pane) => pane.resource?.kind !== 'local' && pane.isReady());
}

function localTargets(
  scope: number,
  activePaneId: string,
  { resourceId, tabId }: { resourceId: string; tabId: string },
): PaneHandle[] {
  const tabPanes = usePaneLayoutTree().listPaneIds(tabId);
  return allPanes().filter((pane) => {
    if (pane.resource?.resourceId !== resourceId || !pane.isReady()) return false;
    if (scope === CommandScope.pane) return pane.paneId === activePaneId;
    return scope !== CommandScope.server || tabPanes.includes(pane.paneId);
  });
}
