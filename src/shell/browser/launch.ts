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

/**
 * Environment variables for a light or dark window. On Linux the browser takes the colours of an empty window
 * from the toolkit GTK.
 */
const TOOLKIT_LOOKS = { light: { GTK_THEME: 'Adwaita' }, dark: { GTK_THEME: 'Adwaita:dark' } };

/** If the browser that the launcher has started doesn't listen by then, another one is started. */
const LISTENING_MS = 5000;

const UNWANTED_FEATURES = [
  // With this feature, a typed key is drawn 14 ms later, at the 95th percentile.
  'DeferRendererTasksAfterInput',
  // These two freeze a hidden page or discard it.
  'InfiniteTabsFreezing',
  'FreezingOnBatterySaver',
  // With this one, the page's scripts are compiled anew at each start.
  'BackgroundResourceFetch',
  // These prepare pages and processes for the browser's own use, which costs 59 ms at the start and 24 MB.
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
    // In a process group of its own, the browser doesn't end when the terminal closes or gets Ctrl+C, and the
    // program can still ask about unsaved work.
    detached: process.platform !== 'win32',
    env: { ...process.env, ...(options.look && TOOLKIT_LOOKS[options.look]) },
  });
  const [, , , output, input] = browser.stdio as unknown as Duplex[];
  if (!output || !input || !browser.pid) throw new Error(say('BROWSER_NOT_STARTED', { path }));
  const pipe = new DevToolsPipe(output, input, () => browser.kill('SIGKILL'));
  browser.once('exit', (status, signal) => {
    // The window opens again by itself, so only this line tells later why it had disappeared.
    if (status !== 0 && !pipe.isEndedByUs) console.error(`浏览器意外退出：${signal ?? status}`);
  });
  return { pid: browser.pid, pipe };
}

/**
 * Lets the launcher start the browser at the next start of the program. To be called as the very last thing,
 * since that start may come at once.
 */
export function prepareNextStart(options: BrowserOptions): void {
  if (isPrepared(options.profile)) leaveWordForNextStart(options.profile, startCommand(options));
}

/**
 * The shell command by which the launcher starts the browser; it adds the debugging pipe itself. The command
 * opens no window: until the program listens on the page's port, another program could, and its page would
 * stay in the profile and be taken for ours.
 */
function startCommand(options: BrowserOptions): string {
  const quote = (word: string) => `'${word.replaceAll("'", "'\\''")}'`;
  const look = Object.entries(options.look ? TOOLKIT_LOOKS[options.look] : {});
  return [
    // If the data folder was copied, the copy must not open the profile of the original.
    `[ ${quote(options.profile)} -ef "$profile" ] || exit`,
    ...look.map(([name, value]) => `export ${name}=${quote(value)}`),
    // The browser gets a session of its own, as when the program starts it. Some systems don't have `setsid`.
    `exec $(command -v setsid) ${[findBrowser(), ...browserArguments(options, '--no-startup-window')].map(quote).join(' ')} "$@"`,
  ].join('\n');
}

/** The browser ended by itself before it had opened a window. */
export class NoWindowError extends Error {}

/** A page as the browser announces it. */
export interface Target {
  targetId: string;
  url: string;
  /**
   * The id of the page that has opened this one; missing when the person opened it by the browser's own
   * means.
   */
  openerId?: string;
  /** Pages with the same id share their cookies and other stored data. */
  browserContextId?: string;
}

interface Attached {
  sessionId: string;
  targetInfo: Target;
}

const OFFLINE = { offline: true, latency: 0, downloadThroughput: -1, uploadThroughput: -1 };

/** Closes a page that nobody has asked for. */
export function turnAway(page: DevToolsSession): void {
  // The page goes offline first: its address may be valid for a single visit, which belongs to the browser
  // that opens it next.
  void page.attempt('Network.enable');
  void page.attempt('Network.emulateNetworkConditions', OFFLINE);
  // The page must run before it is closed. Otherwise it would freeze the page that has opened it.
  void page.attempt('Runtime.runIfWaitingForDebugger');
  void page.closeUnasked();
}

/**
 * Makes the running browser open another window, with the given folder of its profile. The data that this
 * window's pages store stays in memory and is lost when it closes.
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
 * Asks the browser that the launcher has started to open the first window. It may still be starting, and then
 * does so as soon as it can. False when it has ended or doesn't listen.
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

/**
 * Sends the running browser the message that a second start of the browser would send. Such a start takes
 * longer to begin than the window to open.
 */
async function tellBrowser(profile: string, command: string[]): Promise<boolean> {
  // `SingletonSocket` is a link to a socket with a short path, and has to be read: the system refuses sockets
  // with long paths.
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

/**
 * Starts the browser a second time. That process passes its arguments on to the running browser, and ends.
 */
function startSecond([path = '', ...args]: string[]): void {
  // On a failure the caller's wait for the window ends by its own time limit.
  spawn(path, args, { stdio: 'ignore' }).on('error', (error) => console.error(error));
}

/**
 * Finds the page of the program's window. Any other window that opens in the browser is closed, and its
 * address opened in the system's browser, unless `isAwaited` recognises it.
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
    // Without this, the browser would use the folder that was used last, which may belong to a site in a
    // view.
    '--profile-directory=Default',
    `--window-size=${width},${height}`,
    '--class=kv-term',
    '--remote-debugging-pipe',
    // These switch off the browser's own services and messages.
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-extensions',
    '--disable-sync',
    '--disable-breakpad',
    '--hide-crash-restore-bubble',
    // On a full disk, the browser would show one error dialog for each file of its profile.
    '--noerrdialogs',
    '--password-store=basic',
    '--use-mock-keychain',
    // These switch off the browser's own bars and lists. While one of them is open, it takes keys that no
    // page gets, so that Ctrl+W, for example, does nothing.
    ...['--force-app-mode', '--app-id='],
    '--disable-pinch',
    '--overscroll-history-navigation=0',
    // With these, a hidden terminal still processes its output.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    `--disable-features=${UNWANTED_FEATURES.join()}`,
    ...platformArguments(),
  ];
}

function platformArguments(): string[] {
  const args: string[] = [];
  // Only under X11 can the program remove the window's frame, so that is used even where Wayland is
  // available.
  if (process.env.DISPLAY) args.push('--ozone-platform=x11');
  // The browser refuses to run its sandbox as root. `--test-type` hides its warning about that.
  if (process.getuid?.() === 0) args.push('--no-sandbox', '--test-type');
  return args;
}
