import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BINDING, type BridgeSetup, SHELL_CHANNELS } from '../../bridge/setup';
import type { DevToolsSession } from './pipe';

/**
 * The script that defines `kvBridge`: the part of the program that runs in the page, but isn't built with it.
 */
export function bridgeCode(): string {
  return readFileSync(join(import.meta.dirname, 'bridge.js'), 'utf8');
}

/** Makes the browser run the bridge in every new document, before the page's own scripts. */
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
    // With these permissions, the browser doesn't ask before the page uses the clipboard.
    page.pipe.send('Browser.grantPermissions', {
      origin: setup.origin,
      permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
    }),
  ]);
}

/**
 * Lists the services that the page can call. The channel `Settings:get`, for example, becomes the method
 * `get` of the page's object `settings`.
 */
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
