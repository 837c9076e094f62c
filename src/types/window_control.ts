import type { AppSettings } from './app_settings';

/** The platform that the program runs on, and what the close button does there. */
export type RuntimeInfo = AppSettings['runtime'] & Pick<AppSettings['system'], 'closeAction'>;

/** What the page can ask of its window. Most of it is the page's part in closing. */
export interface WindowControl {
  /**
   * Brings the window to the front because something has arrived from outside. `isAwaited` is true when the
   * person has asked for that in this program.
   */
  comeForward(isAwaited: boolean): void;
  requestClose(): void;
  /** To be called when the person has agreed to the close. */
  confirmClose(): void;
  cancelClose(): void;
  /** To be called when the program may quit: nothing would be lost, or the person has agreed. */
  confirmQuit(): void;
  /** Lets the quit or reload go on that the page itself has held back. Works once for each. */
  resumeUnload(): void;
  /**
   * Tells whether the page can ask the person before a close. Until it can, the close button acts at once.
   */
  setClosePromptReady(ready: boolean): void;
  exit(): void;
  /** Ends the program as `exit` does, and starts it again. */
  restart(): void;
  getRuntimeInfo(): RuntimeInfo;
}
