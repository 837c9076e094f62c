/** Starts the real program for a test: its own display, home folder and data folder. */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { type Browser, chromium, type Page } from 'playwright-core';
import { PROGRAM_TEXTS } from '../../src/rules/texts/program';
import { PATIENCE_MS } from '../patience';
import { freePort } from '../peers/free_port';
import { removeFolder } from '../remove_folder';

const root = resolve(import.meta.dirname, '../..');

const OWN_HOME = `--require "${join(import.meta.dirname, 'own_home.cjs')}"`;
/** In the languages that the program speaks. */
const TITLES: readonly string[] = PROGRAM_TEXTS.PROGRAM_NAME;

async function becomesTrue(check: () => Promise<boolean>): Promise<void> {
  const end = Date.now() + PATIENCE_MS;
  while (!(await check())) {
    if (Date.now() > end) throw new Error(`Waited in vain for ${check}`);
    await new Promise((wait) => setTimeout(wait, 100));
  }
}

export interface Display {
  name: string;
  /** Runs a tool on this screen, such as `xdotool`, and gives what it writes. */
  run(command: string, ...args: string[]): Promise<string>;
  close(): void;
}

/** A screen of its own with a window manager, so that tests side by side never share focus or clipboard. */
export async function openDisplay(): Promise<Display> {
  // The screen ends with this process, also where a test breaks off before it closes that.
  const command = ['--pdeathsig', 'TERM', 'Xvfb', '-displayfd', '3', '-screen', '0', '1920x1080x24'];
  const server = spawn('setpriv', [...command, '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe'],
  });
  let complaints = '';
  server.stderr?.on('data', (text) => {
    complaints += text;
  });
  const number = await new Promise<string>((found, fail) => {
    server.once('error', fail);
    // A bench that waits for a screen which never comes would end without a word.
    server.once('close', () => fail(new Error(`Xvfb has ended.\n${complaints}`)));
    server.stdio[3]?.once('data', (text) => found(String(text).trim()));
  });
  const name = `:${number}`;
  const env = { ...process.env, DISPLAY: name };
  let manager: ChildProcess;
  const manage = () => {
    manager = spawn('openbox', [], { stdio: 'ignore', env });
    // It now and then crashes while it starts.
    manager.once('exit', manage);
  };
  manage();
  const run: Display['run'] = async (command, ...args) =>
    (await promisify(execFile)(command, args, { env })).stdout.trim();
  // A window that opens before somebody manages them can't be brought forward.
  await becomesTrue(async () => (await run('wmctrl', '-m').catch(() => '')) !== '');
  // Beside all windows: one that opens or goes under the pointer would tell the others that it has left them.
  await run('xdotool', 'mousemove', '1919', '1079');
  return {
    name,
    run,
    close() {
      manager.off('exit', manage);
      manager.kill();
      server.kill();
    },
  };
}

export interface Program {
  page: Page;
  /** Where the page's debugging interface listens. */
  inspectPort: number;
  process: ChildProcess;
  home: string;
  dataDir: string;
  display: Display;
  /** The status with which the program has ended by itself; null after a signal. */
  ended: Promise<number | null>;
  /** What the page's policy has kept it from. A test that means to try takes it out again. */
  refused: string[];
  /** Everything the program has written to its console. */
  output(): string;
  /** Ends the program, whatever state it is in, and removes its folders. */
  stop(): Promise<void>;
}

export interface ProgramOptions {
  /** Keeps a folder from one start to the next; the caller removes it. */
  home?: string;
  display?: Display;
  env?: Record<string, string>;
  args?: string[];
  /** Another copy of the program than this one. */
  copy?: string;
  /** A command that starts the program in its turn, such as one that takes rights away. */
  through?: string[];
}

export async function startProgram(options: ProgramOptions = {}): Promise<Program> {
  const display = options.display ?? (await openDisplay());
  const home = options.home ?? mkdtempSync(join(tmpdir(), 'kv-test-'));
  const dataDir = join(home, 'data');
  const port = await freePort();
  const [command = '', ...args] = [
    ...(options.through ?? []),
    join(options.copy ?? root, 'bin/kv-term'),
    `--data-dir=${dataDir}`,
    `--inspect-page=${port}`,
    ...(options.args ?? []),
  ];
  const program = spawn(command, args, {
    env: { ...process.env, HOME: home, NODE_OPTIONS: OWN_HOME, DISPLAY: display.name, ...options.env },
    detached: true,
  });
  let output = '';
  program.stdout?.on('data', (text) => {
    output += text;
  });
  program.stderr?.on('data', (text) => {
    output += text;
  });

  const ended = new Promise<number | null>((done) => program.once('exit', done));

  const refused: string[] = [];
  const stop = async () => {
    const browser = await browserOf(program).catch(() => undefined);
    program.kill('SIGKILL');
    await ended;
    // What it has started is about to follow, but the folder goes now. The browser has a process group of its own.
    for (const pid of [-(program.pid ?? 0), browser]) {
      try {
        if (pid) process.kill(pid, 'SIGKILL');
      } catch {
        // Nothing of it is left.
      }
    }
    if (!options.display) display.close();
    if (!options.home) removeFolder(home);
    if (refused.length > 0) throw new Error(`The page tried what it may not:\n${refused.join('\n')}`);
  };

  try {
    const browser = await Promise.race([
      connect(port),
      ended.then((status) => Promise.reject(new Error(`It ended with status ${status}.`))),
    ]);
    const page = await programPage(browser, refused);
    // Keys go to whoever has the focus, which a window gets some time after it has appeared.
    // Another program on the same display has a window of the same name.
    const focused = async () => {
      const window = await display.run('xdotool', 'getwindowfocus', 'getwindowpid', 'getwindowname');
      const [owner = '', title = ''] = window.split('\n');
      return { title, owner: Number(owner) };
    };
    const hasFocus = async () => {
      const { title, owner } = await focused();
      return TITLES.includes(title) && owner === (await browserOf(program));
    };
    await becomesTrue(() => hasFocus().catch(() => false)).catch(async (error) => {
      const windows = await display.run('wmctrl', '-lp');
      const focus = JSON.stringify(await focused().catch(String));
      throw new Error(`${error}\nThe focus is in ${focus}, and these are the windows:\n${windows}`);
    });
    return {
      page,
      inspectPort: port,
      process: program,
      ended,
      refused,
      home,
      dataDir,
      display,
      output: () => output,
      stop,
    };
  } catch (error) {
    await stop();
    throw new Error(`The program did not open its window: ${error}\n${output}`);
  }
}

/** The process of the browser that draws the program's window. */
export async function browserOf({ pid }: ChildProcess): Promise<number> {
  const { stdout } = await promisify(execFile)('pgrep', ['-P', String(pid), '-f', 'remote-debugging-pipe']);
  return Number(stdout);
}

/** Loads the page as after a start, with nothing open. */
export const beginAnew = (page: Page) =>
  page.evaluate(() => {
    // What the page tells of until then counts no more.
    window.addEventListener('pagehide', () => void window.workspace.keep(''));
    location.reload();
  });

/** For the page no time goes by until `letTimePass`: whoever types hasn't looked, however long a busy machine takes. */
export const stopTime = (page: Page) =>
  page.evaluate(() => {
    const now = performance.now();
    performance.now = () => now;
  });

/** For the page a while goes by at once: whoever types next has looked at the screen. */
export const letTimePass = (page: Page) =>
  page.evaluate(() => {
    const now = () => Performance.prototype.now.call(performance);
    const ahead = performance.now() + 5000 - now();
    performance.now = () => now() + ahead;
  });

/** An input method puts a text together, until `keyboard.insertText` gives what was chosen. */
export async function compose(page: Page, text: string): Promise<void> {
  const devtools = await page.context().newCDPSession(page);
  const end = text.length;
  await devtools.send('Input.imeSetComposition', { text, selectionStart: end, selectionEnd: end });
}

async function connect(port: number): Promise<Browser> {
  const address = `http://127.0.0.1:${port}`;
  // A question to a page that the browser is still making can be lost.
  await becomesTrue(async () => {
    const answer = await fetch(`${address}/json/list`).catch(() => null);
    const pages = ((await answer?.json()) ?? []) as { title: string }[];
    return pages.some(({ title }) => TITLES.includes(title));
  });
  return chromium.connectOverCDP(address);
}

/** The page that has come in place of one that crashed, which no test can use any more. */
export const nextPage = async ({ inspectPort, refused }: Pick<Program, 'inspectPort' | 'refused'>) =>
  programPage(await connect(inspectPort), refused);

/** The window's page, once it has its objects. */
async function programPage(browser: Browser, refused: string[]): Promise<Page> {
  const context = browser.contexts()[0];
  context?.setDefaultTimeout(PATIENCE_MS);
  const page = context?.pages()[0] ?? (await context?.waitForEvent('page'));
  if (!page) throw new Error('The browser has no window.');
  page.on('console', (message) => {
    if (message.text().includes('Content Security Policy')) refused.push(message.text());
  });
  await page.waitForFunction(() => 'utils' in window && document.readyState === 'complete');
  // Whoever looks at colours or places must not meet them half way.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  // Without a listener playwright would answer the vetoes of all pages itself, those of web consoles too.
  page.context().on('dialog', () => {});
  return page;
}
