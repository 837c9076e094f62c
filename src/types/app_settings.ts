import type { DEFAULT_SETTINGS } from '../class/settings/defaults';

type StoredSettings = typeof DEFAULT_SETTINGS.app;

/** The program's settings as the page reads them. */
export interface AppSettings extends StoredSettings {
  /**
   * What the close button does on this platform: 0 quits, 1 keeps the program running. `exitAction`, among
   * the stored settings, is the older name for the same value.
   */
  system: StoredSettings['system'] & { closeAction: 0 | 1 };
  runtime: {
    platform: string;
    trayAvailable: boolean;
    /** What happens to the window when it is closed and the program keeps running. */
    backgroundFallback: 'hide' | 'minimize';
  };
}
