/** What a shell on a server is doing. */
export interface ShellActivity {
  /** The shell itself waits for a command. */
  isIdle: boolean;
  /** The names of the programs that would end with the shell. */
  programs: string[];
  /**
   * The program that has the terminal takes several lines as text. A shell would run each of them at once.
   */
  takesLinesAsText: boolean;
}
