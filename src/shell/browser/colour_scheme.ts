import * as dbus from '@jellybrick/dbus-next';
import { callBus, onBusSignal, openSessionBus } from '../system/session_bus';
import type { DevToolsSession } from './pipe';

const SETTINGS = 'org.freedesktop.portal.Settings';
const NAMESPACE = 'org.freedesktop.appearance';
const KEY = 'color-scheme';
/**
 * The browser's colour schemes, by the numbers of the desktop's setting. When the desktop has no preference,
 * the empty text leaves the choice to the browser.
 */
const SCHEMES = ['', 'dark', 'light'];

/**
 * Passes the desktop's preference for dark or light windows on to the page, now and when it changes. Not
 * every browser does this itself.
 */
export async function followColourScheme(page: DevToolsSession): Promise<void> {
  const bus = await openSessionBus();
  page.pipe.once('closed', () => bus.disconnect());
  const apply = (setting: unknown) => {
    const value = SCHEMES[Number(unwrap(setting))] ?? '';
    return page.attempt('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value }],
    });
  };
  await onBusSignal(bus, { interface: SETTINGS, member: 'SettingChanged' }, ([space, key, setting]) => {
    if (space === NAMESPACE && key === KEY) void apply(setting);
  });
  const [setting] = await callBus(bus, {
    destination: 'org.freedesktop.portal.Desktop',
    path: '/org/freedesktop/portal/desktop',
    interface: SETTINGS,
    member: 'Read',
    signature: 'ss',
    body: [NAMESPACE, KEY],
  });
  await apply(setting);
}

function unwrap(value: unknown): unknown {
  return value instanceof dbus.Variant ? unwrap(value.value) : value;
}
