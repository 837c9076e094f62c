import { DEFAULT_AGENT_HISTORY } from '../../rules/agent_history';

/**
 * The content of a new settings file. An existing file only gets missing top-level members from here, so a
 * new nested key needs a migration too. Switches are 0 and 1.
 */
export const DEFAULT_SETTINGS = {
  installId: '',
  patch: { '2-0-0': false, 'explorer-bottom': true },
  cloud: {
    token: '',
    refreshToken: '',
    lastRecordAt: 0,
    sync: { initialized: 0, enabled: 0, cron: { expr: '0 0 * * *', type: 'D' }, lastServerSeq: 0 },
  },
  app: {
    system: {
      autoLaunch: 0,
      exitAction: 0,
      closeActionByPlatform: { win32: 0, darwin: 1, linux: 0 },
      closeActionMigrated: false,
      exitTips: 0,
      updateTips: 0,
    },
    ui: { theme: 'light', language: 'zh-CN' },
    lockScreen: { enabled: 0 },
    terminal: {
      explorerPosition: 'bottom',
      explorerPositionCustomized: false,
      keepAlive: { enabled: 0, interval: 60 },
      rightMenu: { autoExpand: { enabled: 0, id: 'monitor' } },
      screenReader: 0,
      sftp: { conflictStrategy: 0, viewMode: 0, rememberLastDir: 1 },
    },
    ftp: { conflictStrategy: 0, viewMode: 0 },
    agent: {
      permissionMode: 'confirm',
      history: DEFAULT_AGENT_HISTORY,
    },
    mainMenu: { visible: { panel: 1, terminal: 1, ftp: 1 } },
    shortcuts: { overrides: { win32: {}, darwin: {}, linux: {} } },
  },
};
