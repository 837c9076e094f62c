import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BINDING, type BridgeSetup, SHELL_CHANNELS } from '../../bridge/setup';
import type { DevToolsSession } from './pipe';

/** Defines `kvBridge`, the part of the program that is built for the page but not by it. */
export function bridgeCode(): string {
  return readFileSync(join(import.meta.dirname, 'bridge.js'), 'utf8');
}

/** Puts the bridge ahead of every document that the page will show. */
export async function installBridge(
  page: DevToolsSession,
  setup: BridgeSetup,
  code = bridgeCode(),
): Promise<void> {
  const source = `(() => { ${code}; kvBridge.install(${JSON.stringify(setup)}); })();`;
  await Promise.all([
    page.send('Page.enable'),
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: BINDING }),
    page.send('Page.addScriptToEvaluateOnNewDocument', { source }),
    // The page reads and writes the clipboard without a question of the browser's own.
    page.pipe.send('Browser.grantPermissions', {
      origin: setup.origin,
      permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
    }),
  ]);
}

/** `Settings:get` becomes the member `get` of the page's object `settings`. */
export function pageObjects(channels: string[]): BridgeSetup['services'] {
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
