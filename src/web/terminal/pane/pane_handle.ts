/** Through this the rest of the page reaches a terminal pane, wherever in the layout it stands. */
export interface PaneHandle {
  paneId: string;
  /** The key of the pane's server, or the id of the local resource. */
  serverKey: string;
  /** Only panes with a shell on this machine have one. */
  resource?: { kind: 'local'; resourceId: string };
  /** What the person calls it. */
  name(): string;
  isReady(): boolean;
  /** A program has the screen for itself. */
  isFullScreen(): boolean;
  /** Types a command into an empty line and runs it; false when the pane refuses it. */
  writeXterm(command: string): Promise<boolean>;
  /** Fits the terminal to its place, once things have come to rest. */
  refit(): void;
  focus(): void;
  /** Also scrolls to the newest line. */
  focusLatest(): void;
}
