import type { DEFAULT_SETTINGS } from '../class/settings/defaults';

type StoredSettings = typeof DEFAULT_SETTINGS.app;

/** What the page reads of the program's settings. */
export interface AppSettings extends StoredSettings {
  /** `exitAction` is the older name of `closeAction`. Both are this platform's: 0 quits, 1 keeps running. */
  system: StoredSettings['system'] & { closeAction: 0 | 1 };
  runtime: {
    platform: string;
    trayAvailable: boolean;
    /** What keeping the program running does to the window. */
    backgroundFallback: 'hide' | 'minimize';
  };
}
