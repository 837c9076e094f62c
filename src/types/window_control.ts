import type { AppSettings } from './app_settings';

/** Where the program runs, and what its close button does there. */
export type RuntimeInfo = AppSettings['runtime'] & Pick<AppSettings['system'], 'closeAction'>;

/** What the page may ask of its window: mostly its half of the talk about closing. */
export interface WindowControl {
  /** Something has come from outside; `isAwaited` when the person has asked for it here. */
  comeForward(isAwaited: boolean): void;
  requestClose(): void;
  /** The person has been asked. */
  confirmClose(): void;
  cancelClose(): void;
  /** Nothing runs that would end, or the person agrees. */
  confirmQuit(): void;
  /** Goes on, once, with the quit or reload that the page itself has held back. */
  resumeUnload(): void;
  /** Whether the page can ask; until then the close button acts at once. */
  setClosePromptReady(ready: boolean): void;
  exit(): void;
  /** Ends the program as `exit` does, and starts it again. */
  restart(): void;
  getRuntimeInfo(): RuntimeInfo;
}
