/** A tab as the tab bar shows it. */
export interface TabView {
  id: string;
  name: string;
  /** The tab holds terminals, and so has a layout. */
  terminal: boolean;
  /** 0 connecting or closed, 1 connected, 2 failed. */
  status: 0 | 1 | 2;
}
