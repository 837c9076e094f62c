import { EventEmitter } from 'node:events';
import { mkdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { type BridgeSetup, SHELL_CHANNELS } from '../../bridge/setup';
import type {
  InvokeHandler,
  MenuItem,
  Shell,
  ShellClipboard,
  ShellEvents,
  ShellFacts,
  ShellTray,
  ShellWindow,
  WindowOptions,
} from '../types';
import { BINDING, BrowserContents } from './contents';
import { type Browser, launchBrowser } from './launch';
import { PageSocket } from './page_socket';
import type { DevToolsPipe } from './pipe';
import { BrowserWindow } from './window';

/** An installed browser as the desktop: it draws the window, and the debugging pipe drives it. */
export class BrowserShell extends EventEmitter<ShellEvents> implements Shell {
  readonly capabilities = { frameless: false };
  readonly facts: ShellFacts;
  readonly clipboard: ShellClipboard = {
    formats: () => missing('clipboard'),
    readBytes: () => missing('clipboard'),
    readText: () => missing('clipboard'),
  };
  private readonly socket = new PageSocket();
  private readonly inspectPort: number | undefined;
  private browser: Browser | undefined;

  constructor(args: string[]) {
    super();
    const root = resolve(import.meta.dirname, '../..');
    const option = (name: string) => args.find((one) => one.startsWith(`--${name}=`))?.slice(name.length + 3);
    const port = option('inspect-page');
    this.inspectPort = port === undefined ? undefined : Number(port);
    this.facts = {
      platform: process.platform,
      version: JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).version,
      appPath: root,
      userData: resolve(option('data-dir') ?? join(homedir(), '.config', 'kv-term')),
      executable: join(root, 'bin', 'kv-term'),
      packaged: !args.includes('--development'),
      resourcesPath: join(root, 'resources'),
    };
  }

  async takeInstanceLock(): Promise<boolean> {
    return true;
  }

  declareScheme(): void {}

  async whenReady(): Promise<void> {
    mkdirSync(this.facts.userData, { recursive: true });
  }

  warmUp(): void {}

  quit(): void {
    this.exitNow(0);
  }

  exitNow(status: number): void {
    this.browser?.process.kill();
    process.exit(status);
  }

  createWindow(options: WindowOptions): ShellWindow {
    return new BrowserWindow(new BrowserContents(this.socket, (address) => this.openPage(options, address)));
  }

  createTray(): Promise<ShellTray> {
    return missing('tray');
  }

  setApplicationMenu(_menus: MenuItem[] | null): void {}
  setDockIcon(): void {}
  registerShortcut(): void {}
  unregisterAllShortcuts(): void {}

  async showFatalBox({ title, text }: { title: string; text: string }): Promise<void> {
    console.error(`${title}: ${text}`);
  }

  ask(): Promise<boolean> {
    return missing('question');
  }

  chooseFiles(): Promise<string[]> {
    return missing('file dialog');
  }

  saveFile(): Promise<string | null> {
    return missing('file dialog');
  }

  openExternal(): Promise<void> {
    return missing('default programs');
  }

  isDefaultHandler(): Promise<boolean> {
    return missing('address schemes');
  }

  setDefaultHandler(): Promise<void> {
    return missing('address schemes');
  }

  setLoginItem(): Promise<void> {
    return missing('login items');
  }

  handle(channel: string, handler: InvokeHandler): void {
    this.socket.handle(channel, handler);
  }

  interceptScheme(): void {}

  /** Opens the window on an empty page of the same origin, so that the bridge is there before the real one. */
  private async openPage(
    options: WindowOptions,
    address: string,
  ): Promise<{ pipe: DevToolsPipe; session: string }> {
    const origin = new URL(address).origin;
    const { width, height } = options;
    const profile = join(this.facts.userData, 'browser');
    this.browser = launchBrowser({
      profile,
      address: `${origin}/empty.html`,
      width,
      height,
      inspectPort: this.inspectPort,
    });
    const { pipe } = this.browser;
    const session = await attachToPage(pipe);
    const command = (method: string, params?: object) => pipe.send(method, params, session);
    await Promise.all([
      command('Page.enable'),
      command('Runtime.enable'),
      command('Runtime.addBinding', { name: BINDING }),
      command('Page.addScriptToEvaluateOnNewDocument', { source: this.bridgeSource(origin) }),
    ]);
    return { pipe, session };
  }

  private bridgeSource(origin: string): string {
    const setup: BridgeSetup = {
      origin,
      platform: this.facts.platform,
      capabilities: this.capabilities,
      services: pageObjects(this.socket.channels()),
      binding: BINDING,
    };
    const code = readFileSync(join(import.meta.dirname, 'bridge.js'), 'utf8');
    return `(() => { ${code}; kvBridge.install(${JSON.stringify(setup)}); })();`;
  }
}

async function attachToPage(pipe: DevToolsPipe): Promise<string> {
  const page = new Promise<string>((found) => {
    pipe.on('event', ({ method, params }) => {
      const { targetId, type } = (params.targetInfo ?? {}) as { targetId?: string; type?: string };
      if (method === 'Target.targetCreated' && type === 'page' && targetId) found(targetId);
    });
  });
  await pipe.send('Target.setDiscoverTargets', { discover: true });
  const attached = await pipe.send<{ sessionId: string }>('Target.attachToTarget', {
    targetId: await page,
    flatten: true,
  });
  return attached.sessionId;
}

/** `Settings:get` becomes the member `get` of the page's object `settings`. */
function pageObjects(channels: string[]): BridgeSetup['services'] {
  const objects: BridgeSetup['services'] = {};
  for (const channel of channels) {
    if (Object.values<string>(SHELL_CHANNELS).includes(channel)) continue;
    const [service = '', operation = ''] = channel.split(':');
    const name = service.charAt(0).toLowerCase() + service.slice(1);
    objects[name] ??= { service, operations: [] };
    objects[name].operations.push(operation);
  }
  return objects;
}

function missing(what: string): Promise<never> {
  return Promise.reject(new Error(`This desktop has no ${what} yet.`));
}
