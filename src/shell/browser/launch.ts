import { spawn } from 'node:child_process';
import { readlink } from 'node:fs/promises';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { say } from '../../common/say';
import { endAtOnce, leaveWordForNextStart, takeEarlyBrowser } from './early_browser';
import { findBrowser } from './find_browser';
import { DevToolsPipe, type DevToolsSession } from './pipe';
import { isPrepared, prepareProfile, tidyProfile } from './profile';

export interface BrowserOptions {
  profile: string;
  address: string;
  width: number;
  height: number;
  look?: 'light' | 'dark';
  /** Opens a debugging port on loopback for this run. */
  inspectPort?: number;
}

export interface Browser {
  pid: number;
  pipe: DevToolsPipe;
}

/** Until the page is drawn, the window has the colours of the toolkit that the browser goes by on Linux. */
const TOOLKIT_LOOKS = { light: { GTK_THEME: 'Adwaita' }, dark: { GTK_THEME: 'Adwaita:dark' } };

/** An early browser that doesn't listen after so long is replaced. */
const LISTENING_MS = 5000;

const UNWANTED_FEATURES = [
  // Draws a typed key 14 ms later, at the 95th percentile.
  'DeferRendererTasksAfterInput',
  // These two freeze a hidden page, or throw it away.
  'InfiniteTabsFreezing',
  'FreezingOnBatterySaver',
  // Has the page's scripts compiled anew at each start.
  'BackgroundResourceFetch',
  // Pages and processes of the browser's own, which the start would wait for: 59 ms and 24 MB.
  ...['SpareRendererForSitePerProcess', 'PreloadTopChromeWebUI', 'InitialWebUI', 'WebUIReloadButton'],
];

export async function launchBrowser(options: BrowserOptions): Promise<Browser> {
  const { profile, inspectPort } = options;
  const early = takeEarlyBrowser(profile, startCommand(options));
  if (early) {
    const { pid, output, input } = early;
    const pipe = new DevToolsPipe(output, input, () => endAtOnce(pid));
    if (await openFirstWindow(options, pipe)) {
      tidyProfile(profile);
      return { pid, pipe };
    }
    endAtOnce(pid);
  }
  const path = findBrowser();
  await prepareProfile(profile);
  const args = browserArguments(options, `--app=${options.address}`);
  if (inspectPort !== undefined) args.push(`--remote-debugging-port=${inspectPort}`);
  const browser = spawn(path, args, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // A terminal that closes, or Ctrl+C in it, would end the browser while the program still asks about its work.
    detached: process.platform !== 'win32',
    env: { ...process.env, ...(options.look && TOOLKIT_LOOKS[options.look]) },
  });
  const [, , , output, input] = browser.stdio as unknown as Duplex[];
  if (!output || !input || !browser.pid) throw new Error(say('BROWSER_NOT_STARTED', { path }));
  const pipe = new DevToolsPipe(output, input, () => browser.kill('SIGKILL'));
  browser.once('exit', (status, signal) => {
    // Its window comes again, and nobody could say later why it had gone.
    if (status !== 0 && !pipe.isEndedByUs) console.error(`浏览器意外退出：${signal ?? status}`);
  });
  return { pid: browser.pid, pipe };
}

/** To be called last: the browser may be started again from then on. */
export function prepareNextStart(options: BrowserOptions): void {
  if (isPrepared(options.profile)) leaveWordForNextStart(options.profile, startCommand(options));
}

/**
 * For the launcher's shell, which adds the debugging port of its run. No window yet: until the program holds the
 * page's port, a stranger may, whose page would stay in the profile and be taken for ours.
 */
function startCommand(options: BrowserOptions): string {
  const quote = (word: string) => `'${word.replaceAll("'", "'\\''")}'`;
  const look = Object.entries(options.look ? TOOLKIT_LOOKS[options.look] : {});
  return [
    // A copy of the data folder is not to open the first one's profile.
    `[ ${quote(options.profile)} -ef "$profile" ] || exit`,
    ...look.map(([name, value]) => `export ${name}=${quote(value)}`),
    // In a session of its own, as the program starts it. Some systems have no such tool.
    `exec $(command -v setsid) ${[findBrowser(), ...browserArguments(options, '--no-startup-window')].map(quote).join(' ')} "$@"`,
  ].join('\n');
}

/** The browser has ended by itself before its first window. */
export class NoWindowError extends Error {}

/** A page as the browser announces it. */
export interface Target {
  targetId: string;
  url: string;
  /** The page that has opened it; missing where the person has told the browser to. */
  openerId?: string;
  /** Pages that share what they store have the same. */
  browserContextId?: string;
}

interface Attached {
  sessionId: string;
  targetInfo: Target;
}

const OFFLINE = { offline: true, latency: 0, downloadThroughput: -1, uploadThroughput: -1 };

/** Closes a page that nobody has asked for. */
export function turnAway(page: DevToolsSession): void {
  // Its address may be good for one visit, which is then somebody else's.
  void page.attempt('Network.enable');
  void page.attempt('Network.emulateNetworkConditions', OFFLINE);
  // Closed while it still waits for us, it would freeze the page that has opened it.
  void page.attempt('Runtime.runIfWaitingForDebugger');
  void page.closeUnasked();
}

/**
 * Has the running browser open one more window, in the given folder of its profile. What the window's pages store
 * is kept in memory, and goes with it.
 */
export function openFurtherWindow(profile: string, folder: string, address: string): void {
  const command = [
    findBrowser(),
    ...windowArguments(profile, folder, address),
    '--incognito',
    ...platformArguments(),
  ];
  void tellBrowser(profile, command).then((isTold) => {
    if (!isTold) startSecond(command);
  });
}

/**
 * The early browser takes the wish while it still starts, and fulfils it as soon as it can. False when it has ended,
 * or doesn't listen.
 */
async function openFirstWindow({ profile, address }: BrowserOptions, pipe: DevToolsPipe): Promise<boolean> {
  const command = [findBrowser(), ...windowArguments(profile, 'Default', address), ...platformArguments()];
  const patience = AbortSignal.timeout(LISTENING_MS);
  let isGone = false;
  pipe.once('closed', () => {
    isGone = true;
  });
  while (!isGone && !patience.aborted) {
    if (await tellBrowser(profile, command)) return true;
    await wait(5);
  }
  return false;
}

function windowArguments(profile: string, folder: string, address: string): string[] {
  return [`--user-data-dir=${profile}`, `--profile-directory=${folder}`, `--app=${address}`];
}

/** Says what a second start of the browser would say, and takes longer to begin with than the window to open. */
async function tellBrowser(profile: string, command: string[]): Promise<boolean> {
  // The system takes no socket by a long path, and this one leads to a short one.
  const socket = await readlink(join(profile, 'SingletonSocket')).catch(() => null);
  if (socket === null) return false;
  const line = connect(socket);
  return new Promise((resolve) => {
    line.once('connect', () => {
      line.end(['START', profile, ...command].join('\0'));
      resolve(true);
    });
    line.on('error', () => resolve(false));
    line.resume();
  });
}

/** It hands its arguments over to the running browser, and ends. */
function startSecond([path = '', ...args]: string[]): void {
  // Whoever waits for the window gives up by itself.
  spawn(path, args, { stdio: 'ignore' }).on('error', (error) => console.error(error));
}

/**
 * Takes hold of the window's page. Whatever else opens a window in the browser is closed again, and its address
 * handed over, unless somebody has asked for it.
 */
export function takePage(
  pipe: DevToolsPipe,
  openOutside: (address: string) => void,
  isAwaited: (page: DevToolsSession, target: Target) => boolean = () => false,
): Promise<DevToolsSession> {
  return new Promise((resolve, reject) => {
    let page: DevToolsSession | undefined;
    pipe.on('event', ({ method, params }) => {
      if (method !== 'Target.attachedToTarget') return;
      const { sessionId, targetInfo } = params as unknown as Attached;
      const opened = pipe.openSession(sessionId, targetInfo.targetId);
      if (isAwaited(opened, targetInfo)) return;
      const isStranger = page !== undefined && !targetInfo.url.startsWith('devtools:');
      if (isStranger) {
        turnAway(opened);
        if (URL.canParse(targetInfo.url)) openOutside(targetInfo.url);
        return;
      }
      void opened.attempt('Runtime.runIfWaitingForDebugger');
      page ??= opened;
      resolve(page);
    });
    pipe.once('closed', () => {
      const text = say('BROWSER_SHOWS_NO_WINDOW');
      reject(pipe.isEndedByUs ? new Error(text) : new NoWindowError(text));
    });
    pipe
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      })
      .catch(reject);
  });
}

function browserArguments({ profile, width, height }: BrowserOptions, window: string): string[] {
  return [
    window,
    `--user-data-dir=${profile}`,
    // Otherwise it is the one that was used last, which may have been a view's.
    '--profile-directory=Default',
    `--window-size=${width},${height}`,
    '--class=kv-term',
    '--remote-debugging-pipe',
    // Nothing that a browser does for itself, and no bubble that tells of it.
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-extensions',
    '--disable-sync',
    '--disable-breakpad',
    '--hide-crash-restore-bubble',
    // On a full disk it would open one for each file of its profile.
    '--noerrdialogs',
    '--password-store=basic',
    '--use-mock-keychain',
    // Its lists, questions and other bars of its own take keys that no page hears of: Ctrl+W closes nothing there.
    ...['--force-app-mode', '--app-id='],
    '--disable-pinch',
    '--overscroll-history-navigation=0',
    // A hidden terminal goes on taking output.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    `--disable-features=${UNWANTED_FEATURES.join()}`,
    ...platformArguments(),
  ];
}

function platformArguments(): string[] {
  const args: string[] = [];
  // Where both are there, only X11 lets us take the system's frame off the window.
  if (process.env.DISPLAY) args.push('--ozone-platform=x11');
  // The browser refuses its sandbox to root; --test-type keeps its warning bar away.
  if (process.getuid?.() === 0) args.push('--no-sandbox', '--test-type');
  return args;
}
