import { requireHandle } from '../common/common';
import type { AppSettings } from '../types/app_settings';
import type { ServiceResult } from '../types/service_result';
import { ServiceBase } from './base';

const DEFAULTS: AppSettings = {
  lockScreen: { enabled: 0 },
  ui: { theme: 'light', language: 'zh-CN' },
  system: { updateTips: 1 },
  mainMenu: { visible: { terminal: 1, ftp: 1, panel: 1 } },
};

export class Settings extends ServiceBase {
  static get(): ServiceResult<AppSettings> {
    const store = requireHandle('store');
    return Settings.ok({
      ...DEFAULTS,
      ui: { ...DEFAULTS.ui, ...store.get<Partial<AppSettings['ui']>>('app.ui') },
      mainMenu: {
        visible: {
          ...DEFAULTS.mainMenu.visible,
          ...store.get<Partial<AppSettings['mainMenu']['visible']>>('app.mainMenu.visible'),
        },
      },
    });
  }

  static set(key: string, value: unknown): ServiceResult {
    requireHandle('store').set(key, value);
    return Settings.ok();
  }

  static setTheme(type: string): ServiceResult {
    return Settings.set('app.ui.theme', type);
  }

  static setLanguage(value: string): ServiceResult {
    return Settings.set('app.ui.language', value);
  }

  static setCloseAction(type: number): ServiceResult {
    return Settings.set('app.system.exitAction', type);
  }

  static setExitTips(status: number): ServiceResult {
    return Settings.set('app.system.exitTips', status);
  }

  static getStartupPage(): ServiceResult<'local' | 'remote'> {
    return Settings.ok('remote');
  }
}
