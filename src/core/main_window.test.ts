/*
 * Drives MainWindow and the App service against a shell that records what is asked of it.
 * openWindow() fills the shared state in common, creates the window and answers quit questions
 * through decideQuit. A test then closes, quits or reloads, waits with nextTurn() for the steps
 * that follow, and reads the outcome from shell.calls, the window's state and the events sent to
 * the page. The shared state outlasts a test, so it is cleared after each one.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RecordingShell, type RecordingWindow } from '../../test/peers/recording_shell';
import { onLocalIpcInvalidated } from '../class/page_document/caller';
import { keepWorkspace } from '../class/page_document/workspace';
import { JsonStore } from '../class/storage/json_store';
import { common } from '../common/common';
import { isQuitting, noteQuit } from '../common/quit';
import { App } from '../services/app';
import { MainWindow } from './main_window';

const PAGE = 'http://localhost:3008/';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-window-'));
});
afterEach(() => {
  // ensure() returns common.mainWindow if there is one, so a window left here would be handed to
  // the next test, whose own shell would then have none.
  common.mainWindow = null;
  noteQuit(false);
  common.windowControl = null;
  common.trayAvailable = false;
  rmSync(folder, { recursive: true });
});

interface Situation {
  platform?: NodeJS.Platform;
  closeAction?: 0 | 1;
  exitTips?: 0 | 1;
  tray?: boolean;
  pageReady?: boolean;
}

/** What the page answers when it is asked about running work before a quit. */
let decideQuit = () => App.confirmQuit();

/** Opens a window whose page calls the program through the service, as the real one does. */
async function openWindow(situation: Situation = {}) {
  const { platform = 'linux', closeAction = 0, exitTips = 0, tray = true, pageReady = true } = situation;
  const system = { exitTips, closeActionByPlatform: { [platform]: closeAction } };
  common.store = new JsonStore({ file: join(folder, 'config.json'), defaults: { app: { system } } });
  common.trayAvailable = tray;
  const shell = new RecordingShell({ userData: folder, platform });
  const mainWindow = new MainWindow(shell, async () => PAGE);
  common.windowControl = mainWindow.closing;
  await mainWindow.ensure();
  const window = shell.windows[0] as RecordingWindow;
  if (pageReady) App.setClosePromptReady(true);
  // The recording send is called first, so a question is noted before it is answered. decideQuit
  // is looked up at each question, so a test can change it after the window has opened. Only the
  // first window answers like this.
  const send = window.contents.send.bind(window.contents);
  window.contents.send = (channel, event) => {
    send(channel, event);
    if ((event as { type?: string }).type === 'quit-requested') decideQuit();
  };
  const prompts = () => window.contents.sent.filter(([, event]) => isPrompt(event)).length;
  return { shell, mainWindow, window, prompts };
}

const isPrompt = (event: unknown) => (event as { type: string }).type === 'close-requested';
/**
 * Waits for many turns of the event loop, so that steps which follow each other are all done, even on a busy
 * machine.
 */
async function nextTurn(): Promise<void> {
  for (let turn = 0; turn < 20; turn++) await new Promise((done) => setImmediate(done));
}

test('the close button does what the user has chosen, and asks where it should', async () => {
  type Outcome = 'asks' | 'quits' | 'hides' | 'minimizes';
  const cases: [Situation, Outcome][] = [
    [{}, 'asks'],
    [{ closeAction: 1 }, 'asks'],
    [{ exitTips: 1 }, 'quits'],
    [{ pageReady: false }, 'quits'],
    [{ exitTips: 1, closeAction: 1 }, 'hides'],
    [{ exitTips: 1, closeAction: 1, tray: false }, 'minimizes'],
    [{ exitTips: 1, closeAction: 1, tray: false, platform: 'darwin' }, 'hides'],
    [{ exitTips: 1, closeAction: 1, platform: 'freebsd' }, 'quits'],
  ];
  for (const [situation, outcome] of cases) {
    const { shell, window, prompts } = await openWindow(situation);
    window.close();
    await nextTurn();
    // All four traces are compared, so a window that hides and also ends the program fails its
    // case.
    const seen = {
      asks: prompts() === 1,
      quits: shell.calls.some(([name]) => name === 'end'),
      hides: !window.state.visible,
      minimizes: window.state.minimized,
    };
    expect({ situation, seen }).toEqual({
      situation,
      seen: { asks: false, quits: false, hides: false, minimizes: false, [outcome]: true },
    });
    // afterEach runs only after the last case, so the state is cleared here too. Otherwise
    // ensure() would return the former case's window, and the next store would find the former
    // config.json.
    common.mainWindow = null;
    noteQuit(false);
    rmSync(join(folder, 'config.json'));
  }
});

test('one question at a time, until it is answered', async () => {
  const { shell, window, prompts } = await openWindow();
  window.close();
  window.close();
  expect(prompts()).toBe(1);
  App.cancelClose();
  App.requestClose();
  expect(prompts()).toBe(2);

  // If the page reloads while its question is open, the window must still be able to close.
  window.contents.reload();
  App.setClosePromptReady(true);
  // Hidden first, so that the check below shows that a question brings the window back into view.
  window.hide();
  window.close();
  expect(prompts()).toBe(3);
  expect(window.state.visible).toBe(true);

  App.confirmClose();
  await nextTurn();
  expect(shell.calls).toContainEqual(['end']);
  expect(common.mainWindow).toBeNull();
});

test('what runs is asked about at every quit, but for the end of the desktop session', async () => {
  const { shell } = await openWindow();
  const ends = () => shell.calls.filter(([name]) => name === 'end').length;
  // afterEach doesn't restore decideQuit, so the finally block must, or later tests would refuse
  // to quit.
  const decide = decideQuit;
  try {
    decideQuit = () => App.cancelClose();
    App.exit();
    App.exit();
    await nextTurn();
    expect([ends(), isQuitting()]).toEqual([0, false]);
    // decideQuit still refuses, so the one 'end' shows that a quit after session-end doesn't
    // depend on the page's answer.
    shell.emit('session-end');
    shell.quit();
    await nextTurn();
    expect(ends()).toBe(1);
  } finally {
    decideQuit = decide;
  }
});

test('a quit ends nothing while the page is on its way, however long, unless somebody insists', async () => {
  // Only the clock is faked. setImmediate stays real, since nextTurn() would otherwise wait for
  // ever.
  vi.useFakeTimers({ toFake: ['performance'] });
  const { shell, window } = await openWindow();
  const ends = () => shell.calls.filter(([name]) => name === 'end').length;
  const questions = () =>
    window.contents.sent.filter(([, event]) => (event as { type: string }).type === 'quit-requested').length;
  const decide = decideQuit;
  keepWorkspace('a session');
  try {
    decideQuit = () => App.cancelClose();
    // The four exits give two questions: both exits of a round wait for the page, which is asked
    // once when it is ready. Letting 60 seconds pass after them changes nothing.
    for (const after of [0, 60_000]) {
      App.setClosePromptReady(false);
      App.exit();
      App.exit();
      vi.advanceTimersByTime(after);
      await nextTurn();
      expect(ends()).toBe(0);
      App.setClosePromptReady(true);
      await nextTurn();
    }
    expect([ends(), questions()]).toEqual([0, 2]);
    App.setClosePromptReady(false);
    App.exit();
    await nextTurn();
    // Here the second exit comes after the wait, with the page still not ready. That counts as
    // insisting and ends the program.
    vi.advanceTimersByTime(60_000);
    App.exit();
    await nextTurn();
    expect(ends()).toBe(1);
  } finally {
    decideQuit = decide;
    keepWorkspace('');
    vi.useRealTimers();
  }
});

test('a page with unsaved work holds a quit or a reload, and lets it go on once', async () => {
  const { shell, window } = await openWindow();
  const ends = () => shell.calls.filter(([name]) => name === 'end').length;
  window.vetoesUnload = true;
  window.hide();
  App.exit();
  await nextTurn();
  expect(window.isDestroyed()).toBe(false);
  expect(window.state.visible).toBe(true);

  // An explicit undefined still counts as an argument and is refused, while the call without one
  // below is accepted.
  expect(App.resumeUnload(undefined)).toMatchObject({ ok: false, code: 'LOCAL_REQUEST_INVALID' });
  // Gives up the held quit, so the later resumeUnload() succeeds but ends nothing.
  App.cancelClose();
  window.vetoesUnload = false;
  expect(App.resumeUnload()).toEqual({ ok: true, data: null });
  await nextTurn();
  expect(ends()).toBe(0);

  // No quit is under way now, so this veto stands for a reload, which shows in a new mainFrame
  // object once it goes on.
  window.contents.emit('unload-vetoed');
  const before = window.contents.mainFrame;
  App.resumeUnload();
  App.resumeUnload();
  await nextTurn();
  expect(window.contents.mainFrame).not.toBe(before);

  window.vetoesUnload = true;
  App.exit();
  await nextTurn();
  window.vetoesUnload = false;
  App.resumeUnload();
  await nextTurn();
  expect(ends()).toBe(1);
});

test('whoever loses the page can tell a quit from a reload, also after one that was refused', async () => {
  const { window } = await openWindow();
  const seen: boolean[] = [];
  // The flag is read at the moment the page is lost. The refused quit adds no entry, so the reload
  // gives false and the second quit true.
  const signOff = onLocalIpcInvalidated(() => seen.push(isQuitting()));
  window.vetoesUnload = true;
  App.exit();
  await nextTurn();
  window.vetoesUnload = false;
  window.contents.reload();
  await nextTurn();
  App.exit();
  await nextTurn();
  expect(seen).toEqual([false, true]);
  signOff();
});

test('the window is made again when it is needed', async () => {
  const { shell, mainWindow, window } = await openWindow({ platform: 'darwin' });
  // Leaves an unload on hold in a window that is then gone. The calls below must cope with that,
  // and show() must make a second window, since the 'closed' listener has cleared
  // common.mainWindow.
  window.contents.emit('unload-vetoed');
  window.contents.destroy();
  window.emit('closed');
  App.resumeUnload();
  App.minimize();
  await mainWindow.show();
  expect(shell.windows).toHaveLength(2);
  const next = shell.windows[1];
  expect(common.mainWindow).toBe(next);
  expect(next?.contents.mainFrame.url).toBe(PAGE);
  App.maximize();
  App.maximize();
  expect(next?.contents.sent.map(([, event]) => event)).toEqual([
    { type: 'maximize' },
    { type: 'unmaximize' },
  ]);
});
