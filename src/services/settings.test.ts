/*
 * Runs `Settings` against a real settings file, device document and database in a temporary
 * folder, with a recording shell and a replaced sync timer. `open` puts these into the shared
 * `common`, from which the services take them. The tests then compare three things: the answer to
 * the page, what `stored` finds in the settings document, and what `queued` finds waiting for the
 * other devices. Since `common` and the timer are shared, the tests must run one after another.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RecordingShell } from '../../test/peers/recording_shell';
import { openDatabase } from '../class/database/open';
import { IdGenerator } from '../class/id_generator';
import { DEFAULT_SETTINGS } from '../class/settings/defaults';
import { loadDeviceStore } from '../class/settings/device_state';
import { loadStore } from '../class/settings/settings_file';
import { common, requireHandle } from '../common/common';
import { Refusal } from '../common/errors';
import { ClosingTalk } from '../core/closing_talk';
import { APP_ENTITIES } from '../entity';
import { CloudSync } from '../entity/cloud_sync';
import { Settings } from './settings';

/**
 * Vitest moves `vi.mock` above the imports, so a plain constant wouldn't be initialised yet when
 * the factory needs it. `vi.hoisted` moves this object up as well.
 */
const timer = vi.hoisted(() => ({ start: vi.fn(), stop: vi.fn() }));
// Replaces `syncTimer` alone; the module's other exports stay real.
vi.mock(import('../class/cloud/schedule'), async (original) => ({
  ...(await original()),
  syncTimer: () => timer as never,
}));

let userData = '';
beforeEach(() => {
  // The timer's mocks outlive a test, and a later test counts their calls, so each test has to
  // start from zero.
  vi.clearAllMocks();
  userData = mkdtempSync(join(tmpdir(), 'kv-settings-'));
  open('linux');
});
afterEach(() => {
  // The connection is closed before the folder is removed, because Windows doesn't delete a file
  // that is still open.
  common.dataSource?.$client.close();
  vi.restoreAllMocks();
  rmSync(userData, { recursive: true });
});

/**
 * Starts over with another platform or other contents, also in the middle of a test. The keys of
 * `document` are spread after `cloud`, so a `cloud` among them would replace the default one as a
 * whole. Returns the new shell, for tests that look at its calls.
 */
function open(platform: 'linux' | 'darwin' | 'win32', document = {}) {
  // In `beforeEach` this meets the handle that `afterEach` of the test before has closed, so
  // closing twice has to be harmless.
  common.dataSource?.$client.close();
  const cloud = {
    lastRecordAt: 0,
    sync: { initialized: 1, enabled: 0, cron: { expr: '0 0 * * *', type: 'D' } },
  };
  // Has to be written before `loadStore`, which reads the folder.
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ cloud, ...document }));
  common.store = loadStore(userData, '3.2.0', platform);
  common.deviceStore = loadDeviceStore(userData, 'local');
  common.dataSource = openDatabase(join(userData, 'app.db'), APP_ENTITIES);
  common.idGen = new IdGenerator(6);
  const shell = new RecordingShell({ userData, platform });
  common.shell = shell;
  common.windowControl = new ClosingTalk(shell);
  return shell;
}

/**
 * Looks the store up at each call, since `open` replaces it.
 */
const stored = (key: string) => requireHandle('store').get(key);
/**
 * Turns each waiting row into table, action, setting key and new value. The last two come from the
 * JSON in the row's `value` column.
 */
const queued = () =>
  requireHandle('dataSource')
    .select()
    .from(CloudSync)
    .all()
    .map((row) => [row.tableName, row.action, JSON.parse(row.value).id, JSON.parse(row.value).value]);

const INTERVAL = 'app.terminal.keepAlive.interval';

// Two changes of the theme leave one row, with the later value. The interval arrives as the text '
// 120 ' and is both stored and queued as the number 120.
test('a change is stored and waits for the other devices, the latest of each setting', async () => {
  await Settings.setTheme('dark');
  await Settings.setTheme('system');
  expect(await Settings.set(INTERVAL, ' 120 ')).toEqual({ ok: true, data: null });
  expect(queued()).toEqual([
    ['config', 'config', 'app.ui.theme', 'system'],
    ['config', 'config', INTERVAL, 120],
  ]);
  expect([stored('app.ui.theme'), stored(INTERVAL)]).toEqual(['system', 120]);
});

test('a file with gaps serves the page whole settings, and takes what it lacks', async () => {
  // Three kinds of gap: a branch with some of its keys, a branch that is null, and a number where
  // an object belongs.
  const open32 = { migratedVersion: '3.2.0', app: { ui: { theme: 'dark' }, terminal: null, mainMenu: 1 } };
  open('linux', open32);
  const { terminal, ui, mainMenu } = DEFAULT_SETTINGS.app;
  expect(await Settings.get()).toMatchObject({
    ok: true,
    data: { ui: { ...ui, theme: 'dark' }, mainMenu, terminal: { keepAlive: terminal.keepAlive } },
  });
  // The defaults were only filled into the answer; the file still holds the odd value.
  expect(stored('app.mainMenu')).toBe(1);
  expect(await Settings.setLanguage('en-US')).toMatchObject({ ok: true });
  expect(await Settings.set('app.mainMenu.visible.ftp', 0)).toMatchObject({ ok: true });
  // Writing below `app.mainMenu` replaces the 1 by an object. Just the written keys appear,
  // without the defaults beside them.
  expect([stored('app.ui'), stored('app.mainMenu')]).toEqual([
    { theme: 'dark', language: 'en-US' },
    { visible: { ftp: 0 } },
  ]);
});

/**
 * These are compared with `toMatchObject`, so a failure without a `code` here says nothing about
 * whether the answer has one.
 */
const interval = { error: 'SSH 心跳间隔须为 1～3600 秒的整数', code: 'SSH_KEEPALIVE_INTERVAL_INVALID' };
const status = { error: 'SSH 心跳开关无效', code: 'SSH_KEEPALIVE_STATUS_INVALID' };
const permission = { error: 'Agent权限模式必须使用专用设置接口' };
const invalid = (key: string) => ({ error: `配置项 ${key} 的值无效` });
const conversations = { error: 'Agent会话保留数量参数错误' };
const missing = (key: string) => ({ error: `配置项 ${key} 不存在` });
const theme = { error: '无效的终端主题请求。', code: 'TERMINAL_THEME_INVALID' };
const startupPage = { error: '无效的启动页面请求。', code: 'STARTUP_PAGE_INVALID' };

/** Typed loosely, since the page can send any value. */
const page = Settings as unknown as Record<keyof typeof Settings, (...args: unknown[]) => Promise<unknown>>;

// The calls are wrapped in functions, because `beforeEach` has to prepare the stores first.
// Several rows write a whole branch: `app` and `app.agent` are refused so that the permission mode
// can't be changed through a parent, and `app.ui` with a theme alone is refused for its missing
// language. Among the schedules, '0 0 30 2 *' means 30 February, which never comes. An empty
// expectation checks only that the call fails.
test.each([
  [() => Settings.setTerminalKeepAliveInterval(''), interval],
  [() => Settings.setTerminalKeepAliveInterval('ten'), interval],
  [() => Settings.setTerminalKeepAliveInterval(3601), interval],
  [() => Settings.setTerminalKeepAliveInterval(1.5), interval],
  [() => page.setTerminalKeepAliveStatus('1'), status],
  [() => page.setTerminalKeepAliveStatus(true), status],
  [() => Settings.set('app.agent.permissionMode', 'full_access'), permission],
  [() => Settings.set('app.agent', { permissionMode: 'full_access' }), permission],
  [() => Settings.set('app', {}), permission],
  [() => Settings.set('app.ui.none', 1), missing('app.ui.none')],
  [() => Settings.set('cloud.token', 'x'), missing('cloud.token')],
  [() => Settings.set('installId', 'x'), missing('installId')],
  [() => Settings.set('app.__proto__.x', 1), missing('app.__proto__.x')],
  [() => page.set('app.ui.theme'), {}],
  [() => Settings.setCloseAction(2), { error: '关闭行为只支持 0 或 1' }],
  [() => page.setSftpRememberLastDir(true), { error: '记住上次目录只支持 0 或 1' }],
  [() => Settings.setAgentHistoryRetentionMode('never'), { error: 'Agent历史保存模式错误' }],
  [() => Settings.setAgentHistoryMaxConversations(0), conversations],
  [() => Settings.set('app.agent.history.maxConversations', 0), conversations],
  [() => Settings.set('app.agent.history', { maxConversations: 0, retentionMode: 'count' }), conversations],
  [() => page.setLanguage(42), invalid('app.ui.language')],
  [() => Settings.set('app.ui.language', 42), invalid('app.ui.language')],
  [() => Settings.set('app.ui', { theme: 'dark' }), invalid('app.ui.language')],
  [() => page.setAutoLaunch(true), invalid('app.system.autoLaunch')],
  [() => page.setAgentHistoryEventRetentionDays('30'), { error: 'Agent事件保留天数参数错误' }],
  [() => Settings.setAgentHistoryArtifactTtlDays(0), { error: 'Agent Artifact保留天数参数错误' }],
  [() => Settings.setAgentPermissionMode('root'), { error: '没有这种 Agent 权限模式' }],
  [() => Settings.setSyncCron('61 * * * *', 'D'), { error: '执行周期无效' }],
  [() => Settings.setSyncCron('0 0 30 2 *', 'D'), { error: '执行周期无效' }],
  [() => Settings.setSyncCron('*/60 * * * *', 'NM'), { error: '执行周期无效' }],
  [() => Settings.setSyncCron('30 */24 * * *', 'NH'), { error: '执行周期无效' }],
  [() => page.setSyncCron('1 * * * *'), {}],
  [() => Settings.setShortcut('session.copy', 'ctrl+KeyC'), { error: '中断信号 SIGINT', code: 'reserved' }],
  [
    () => Settings.setShortcut('session.selectAll', 'ctrl+KeyV'),
    { error: 'session.paste', code: 'conflict' },
  ],
  [() => Settings.setShortcut('session.copy', 'F13'), { error: 'invalid-key', code: 'invalid-key' }],
  [() => Settings.resetShortcut('none'), { error: '动作不存在', code: 'unknown-action' }],
  [() => page.getTerminalTheme(null), theme],
  [() => page.setTerminalTheme({}, undefined), theme],
  [() => page.setTerminalTheme(null), { error: '无法保存终端主题设置。', code: 'TERMINAL_THEME_INVALID' }],
  [() => page.getStartupPage(undefined), startupPage],
  [() => page.setStartupPage('local', 1), startupPage],
  [() => page.setStartupPage('desktop'), { error: '无法保存启动页面设置。', code: 'STARTUP_PAGE_INVALID' }],
  [() => page.getSystemFonts(1), { error: '无效的系统字体请求。', code: 'SYSTEM_FONTS_INVALID' }],
])('%s is refused, and nothing of it is kept', async (call, failure) => {
  // Whole branches are compared, not just the refused key, so that a partial write beside it would
  // show up too.
  const before = [
    requireHandle('store').get('app'),
    stored('cloud'),
    requireHandle('deviceStore').get('startupPage'),
  ];
  expect(await call()).toMatchObject({ ok: false, ...failure });
  expect([
    requireHandle('store').get('app'),
    stored('cloud'),
    requireHandle('deviceStore').get('startupPage'),
  ]).toEqual(before);
  expect(queued()).toEqual([]);
});

// With null in place of the document, both reads still have to answer with a code of their own
// instead of throwing.
test('without the device document its settings say so', async () => {
  common.deviceStore = null;
  expect(await Settings.getTerminalTheme()).toMatchObject({
    error: '无法读取终端主题设置。',
    code: 'TERMINAL_THEME_READ_FAILED',
  });
  expect(await Settings.getStartupPage()).toMatchObject({
    error: '无法读取启动页面设置。',
    code: 'STARTUP_STATE_INVALID',
  });
});

test('the page reads what holds now, and nothing of it is written back', async () => {
  // The interval isn't a number, and `exitAction` is 1 on a platform whose runtime info reports no
  // tray.
  open('linux', {
    app: { terminal: { keepAlive: { enabled: 1, interval: 'abc' } }, system: { exitAction: 1 } },
  });
  const answer = await Settings.get();
  // The unusable interval is read as 60, and the 1 of `exitAction` as 0. `lockScreen` isn't in the
  // file at all and comes from the defaults.
  expect(answer).toMatchObject({
    ok: true,
    data: {
      terminal: { keepAlive: { enabled: 1, interval: 60 } },
      lockScreen: { enabled: 0 },
      system: { exitAction: 0, closeAction: 0 },
      runtime: { platform: 'linux', trayAvailable: false, backgroundFallback: 'minimize' },
    },
  });
  expect(stored(INTERVAL)).toBe('abc');
});

test('what belongs to this machine never waits for the others', async () => {
  open('darwin');
  await Settings.setCloseAction(0);
  await Settings.setExplorerPosition('right');
  expect(await Settings.setAgentPermissionMode('auto')).toEqual({
    ok: true,
    data: { permissionMode: 'auto' },
  });
  await Settings.setSync(1);
  await Settings.setSyncCron('0 */3 * * *', 'NH');
  await Settings.setStartupPage('remote');
  // The close action is sent under a key that names the platform, so it can't change the behaviour
  // on another one. Permission mode, sync, schedule and startup page are absent from the queue.
  expect(queued().map(([, , key]) => key)).toEqual([
    'app.system.closeActionByPlatform.darwin',
    'app.terminal.explorerPosition',
  ]);
  // Both setters write a second value, which stays on this device: it is stored, but not in the
  // queue above.
  expect([stored('app.system.exitAction'), stored('app.terminal.explorerPositionCustomized')]).toEqual([
    0,
    true,
  ]);
  expect(await Settings.getSync()).toMatchObject({
    data: { enabled: 1, cron: { expr: '0 */3 * * *', type: 'NH' } },
  });
  // Switching sync on and changing the schedule each started the timer once.
  expect([timer.start.mock.calls.length, timer.stop.mock.calls.length]).toEqual([2, 0]);

  // Sync is on at this point. If the timer then refuses to start, the stored switch has to end at
  // 0, or the settings would claim a sync that doesn't run.
  timer.start.mockImplementationOnce(() => {
    throw new Refusal('执行周期无效');
  });
  expect(await Settings.setSync(1)).toEqual({ ok: false, error: '执行周期无效' });
  expect(stored('cloud.sync.enabled')).toBe(0);
});

test('the login item stands before the setting does', async () => {
  const shell = open('darwin');
  expect(await Settings.setAutoLaunch(1)).toEqual({ ok: true, data: { exception: 0 } });
  expect(shell.calls).toContainEqual(['setLoginItem', { name: 'kv-term', enabled: true, hidden: true }]);
  expect(queued()).toEqual([]);

  // The spy still calls the real method, except for the calls that are given a rejection below.
  const setLoginItem = vi.spyOn(shell, 'setLoginItem');
  // A missing macOS permission is answered as a success with `exception` 1, so that the page can
  // tell it from other errors, such as the 'read-only' below.
  setLoginItem.mockRejectedValueOnce(new Error('Not authorized to send Apple events to System Events.'));
  expect(await Settings.setAutoLaunch(0)).toEqual({ ok: true, data: { exception: 1 } });
  setLoginItem.mockRejectedValueOnce(new Error('read-only'));
  expect(await Settings.setAutoLaunch(0)).toEqual({ ok: false, error: 'read-only' });
  // Neither failed attempt to switch it off has touched the setting.
  expect(stored('app.system.autoLaunch')).toBe(1);
});

test('shortcuts keep only what differs from the defaults', async () => {
  const key = 'app.shortcuts.overrides.linux';
  // Without the branch, the first override has to create it.
  requireHandle('store').delete('app.shortcuts');
  expect(await Settings.setShortcut('session.clear', 'shift+ctrl+KeyK')).toEqual({
    ok: true,
    data: { shadowed: null },
  });
  expect(await Settings.setShortcut('session.copy', null)).toMatchObject({ ok: true });
  // The modifiers are stored in a fixed order, whatever order they came in. Null means that the
  // action has no shortcut, which differs from the default and is therefore kept.
  expect(stored(key)).toEqual({ 'session.clear': 'ctrl+shift+KeyK', 'session.copy': null });
  expect(await Settings.getShortcuts()).toMatchObject({
    data: { platform: 'linux', resolved: { 'session.clear': 'ctrl+shift+KeyK', 'session.copy': null } },
  });

  // This is the default of `session.clear`, so its override disappears instead of being stored.
  await Settings.setShortcut('session.clear', 'ctrl+shift+KeyL');
  expect(stored(key)).toEqual({ 'session.copy': null });
  await Settings.resetShortcut('session.copy');
  const sent = queued();
  // All changes went to the same key, so one row remains, with the empty object that tells the
  // other devices to drop their overrides.
  expect(sent).toEqual([['config', 'config', key, {}]]);
  // With no override left, another reset leaves the queue as it was.
  await Settings.resetShortcut('session.copy');
  expect(queued()).toEqual(sent);
});
