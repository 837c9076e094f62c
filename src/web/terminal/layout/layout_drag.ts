import { shallowReactive } from 'vue';

export type ResourceKind = 'ssh' | 'local';

/** What is dragged: a whole tab by its header, or one pane by its handle. */
export interface LayoutDragSource {
  kind: 'tab' | 'pane';
  tabId: string;
  /** Empty when a whole tab is dragged. */
  paneId: string;
  /** The page that the drag began in: its server's key, or the id of the local resource. */
  serverKey: string;
  resourceKind: ResourceKind;
}

/** There is one state for all drags, since there is only one pointer. */
const state = shallowReactive({
  source: undefined as LayoutDragSource | undefined,
  /** The tab header that the drag would drop on. */
  dropTabId: '',
  /** The tab in which a line between panes is dragged. */
  resizingTabId: '',
});

/**
 * Notes what is dragged. The note is gone when the browser ends the drag, whether or not anything took the
 * drop.
 */
export function beginLayoutDrag(source: LayoutDragSource): void {
  state.source = source;
  window.addEventListener('dragend', endLayoutDrag);
}

export function endLayoutDrag(): void {
  state.source = undefined;
  state.dropTabId = '';
  window.removeEventListener('dragend', endLayoutDrag);
}

export function getDragSource(): LayoutDragSource | undefined {
  return state.source;
}

export function setDropTab(tabId: string): void {
  state.dropTabId = tabId;
}

export function getDropTab(): string {
  return state.dropTabId;
}

export function setResizingTab(tabId: string): void {
  state.resizingTabId = tabId;
}

export function getResizingTab(): string {
  return state.resizingTabId;
}
