/** How the panes of each tab are arranged. Every tab has a single pane so far. */

export function listPaneIds(_tabId: string): string[] {
  return [];
}

export function canSplit(_tabId: string, _paneId: string, _direction: 'row' | 'column'): boolean {
  return false;
}

/** 0 connecting or idle, 1 connected, 2 or more ended or failed. */
export function setPaneStatus(_tabId: string, _paneId: string, _status: number): void {}
