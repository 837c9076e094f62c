/** What the page reads of the program's settings. */
export interface AppSettings {
  lockScreen: { enabled: number };
  ui: { theme: string; language: string };
  system: { updateTips: number };
  mainMenu: { visible: { terminal: number; ftp: number; panel: number } };
}
