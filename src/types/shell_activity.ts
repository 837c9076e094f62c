/** What a shell on a server is doing. */
export interface ShellActivity {
  /** It waits for a command itself. */
  isIdle: boolean;
  /** The names of the programs that would end with it. */
  programs: string[];
  /** Whoever has the terminal takes several lines as text, where a shell would run each at once. */
  takesLinesAsText: boolean;
}
