import type { PaneHandle } from './pane_handle';

const handles = new Map<string, PaneHandle>();

/**
 * Makes a pane reachable by its id. Returns the function that takes it out again, unless another pane has
 * taken over the id.
 */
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
