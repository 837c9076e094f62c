import type { PaneHandle } from './pane_handle';

const handles = new Map<string, PaneHandle>();

/** Makes a pane reachable; gives the way to take it out again, which leaves a successor of the same id in place. */
export function registerPane(handle: PaneHandle): () => void {
  handles.set(handle.paneId, handle);
  return () => {
    if (handles.get(handle.paneId) === handle) handles.delete(handle.paneId);
  };
}

export function getPane(paneId: string): PaneHandle | undefined {
  return handles.get(paneId);
}

export function allPanes(): PaneHandle[] {
  return [...handles.values()];
}

/** The terminals on a server, in whichever tabs they stand. */
export function serverPanes(serverKey: string): PaneHandle[] {
  return allPanes().filter((handle) => handle.serverKey === serverKey && !handle.resource);
}
