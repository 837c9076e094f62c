import type { CommandFate } from '../session/command_input';

/** How the rest of the page reaches a terminal pane, wherever in the layout it stands. */
export interface PaneHandle {
  paneId: string;
  /** The key of the pane's server, or the id of the local resource. */
  serverKey: string;
  /** Set only for panes whose shell runs on this machine. */
  resource?: { kind: 'local'; resourceId: string };
  /** The name that the person knows the pane by. */
  name(): string;
  isReady(): boolean;
  /** A full-screen program, such as an editor, is running. */
  isFullScreen(): boolean;
  /** The full-screen program takes lines as text, as an editor does. tmux passes them on to a shell. */
  takesLinesAsText(): Promise<boolean>;
  /** Types a command into an empty line, and enters it. */
  writeXterm(command: string): Promise<CommandFate>;
  /** Fits the terminal to the size of its pane, once that has stopped changing. */
  refit(): void;
  focus(): void;
  /** Gives the terminal the focus and scrolls to its newest line. */
  focusLatest(): void;
}
