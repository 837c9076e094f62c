/** The page alone in a real browser: small screens in it, and behind it a main process that only notes and answers. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { EVENT_BRIDGES } from '../../src/bridge/events';
import { DEFAULT_SETTINGS } from '../../src/class/settings/defaults';
import { startPageServer } from '../../src/core/page_server';
import { createDefaults as createTerminalTheme } from '../../src/rules/terminal_theme';
import { findBrowser } from '../../src/shell/browser/find_browser';
import type { AppSettings } from '../../src/types/app_settings';
import { PATIENCE_MS } from '../patience';

const root = resolve(import.meta.dirname, '../..');
const SERVICES = [
  'account',
  'app',
  'cloud',
  'keptFiles',
  'panelWindow',
  'settings',
  'trust',
  'update',
  'workspace',
];

export interface FrameOptions {
  platform?: string;
  frameless?: boolean;
  /** By "service.operation"; whatever stands not here answers with success. "never" lets the call hang. */
  answers?: Record<string, unknown>;
  /** What the page has kept since last time. */
  storage?: Record<string, string>;
  /** The route to start on. */
  route?: string;
  /** Lets the test move the page's time on. */
  clock?: boolean;
}

declare global {
  interface Window {
    main: {
      answers: Record<string, unknown>;
      /** Every call, as "service.operation" and its arguments. */
      calls: [operation: string, ...args: unknown[]][];
      send(bridge: string, payload: unknown): void;
    };
  }
}

/** As the program gives them on a desktop without a tray, but in English. */
export const SETTINGS: AppSettings = {
  ...DEFAULT_SETTINGS.app,
  ui: { ...DEFAULT_SETTINGS.app.ui, language: 'en-US' },
  system: { ...DEFAULT_SETTINGS.app.system, closeAction: 0 },
  runtime: { platform: 'linux', trayAvailable: false, backgroundFallback: 'minimize' },
};

export interface Frames {
  open(options?: FrameOptions): Promise<Page>;
  close(): Promise<void>;
}

export async function buildFrames(): Promise<Frames> {
  const folder = mkdtempSync(join(tmpdir(), 'kv-frame-'));
  await build({
    configFile: join(root, 'vite.config.ts'),
    root: join(root, 'src/web'),
    logLevel: 'error',
    // As people get it, and not as the tests themselves are run.
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { outDir: folder, emptyOutDir: true, minify: false },
    plugins: [
      {
        name: 'small-screens',
        enforce: 'pre',
        resolveId: (source) =>
          /^\.\.?\/screens$/.test(source) ? join(root, 'test/peers/frame_screens.ts') : null,
      },
    ],
  });
  const origin = `http://localhost:${await startPageServer(folder)}`;
  const browser: Browser = await chromium.launch({ executablePath: findBrowser() });
  const context = await browser.newContext({ viewport: { width: 1600, height: 900 } });
  context.setDefaultTimeout(PATIENCE_MS);
  // Keeps the browser's window open: to make another one costs ten times as much as the page in it.
  const devTools = await context.newCDPSession(await context.newPage());

  return {
    async open({
      platform = 'linux',
      frameless = true,
      answers = {},
      storage = {},
      route = '/',
      clock = false,
    } = {}) {
      await devTools.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' });
      const page = await context.newPage();
      if (clock) await page.clock.install();
      await page.addInitScript(playMainProcess, {
        services: SERVICES,
        events: Object.keys(EVENT_BRIDGES),
        platform,
        frameless,
        storage,
        answers: {
          'settings.get': { ok: true, data: SETTINGS },
          'settings.getStartupPage': { ok: true, data: 'remote' },
          'settings.getTerminalTheme': {
            ok: true,
            data: { settings: createTerminalTheme(), recovered: false },
          },
          'cloud.userInfo': { ok: false, error: '请先登录', code: 1004 },
          'keptFiles.list': { ok: true, data: [] },
          'update.version': { ok: true, data: '3.2.0' },
          'update.versions': { ok: true, data: [] },
          'workspace.takeOver': { ok: true, data: { state: '', hasCrashed: false } },
          ...answers,
        },
      });
      await page.goto(`${origin}/#${route}`);
      return page;
    },
    async close() {
      await browser.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

interface Script extends Required<Pick<FrameOptions, 'platform' | 'frameless' | 'answers' | 'storage'>> {
  services: string[];
  events: string[];
}

/** Runs in the page ahead of its own scripts. */
function playMainProcess({ services, events, platform, frameless, answers, storage }: Script): void {
  for (const [key, value] of Object.entries(storage)) localStorage.setItem(key, value);
  const listeners = new Map(events.map((name) => [name, new Set<(payload: unknown) => void>()]));
  const main: Window['main'] = {
    answers,
    calls: [],
    send: (bridge, payload) => {
      for (const listener of listeners.get(bridge) ?? []) listener(payload);
    },
  };
  const service = (name: string) =>
    new Proxy(
      {},
      {
        get:
          (_, operation) =>
          (...args: unknown[]) => {
            const call = `${name}.${String(operation)}`;
            main.calls.push([call, ...args]);
            const answer = main.answers[call] ?? { ok: true, data: null };
            return answer === 'never' ? new Promise(() => {}) : Promise.resolve(answer);
          },
      },
    );
  const bridge = (name: string) => ({
    on: (listener: (payload: unknown) => void) => {
      listeners.get(name)?.add(listener);
      return () => listeners.get(name)?.delete(listener);
    },
  });
  Object.assign(window, {
    main,
    utils: {
      getPlatform: () => platform,
      capabilities: { frameless },
      openUrl: async (url: string) => {
        main.calls.push(['openUrl', url]);
        return { ok: true };
      },
    },
    ...Object.fromEntries(services.map((name) => [name, service(name)])),
    ...Object.fromEntries(events.map((name) => [name, bridge(name)])),
  });
}
