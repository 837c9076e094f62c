import * as dbus from '@jellybrick/dbus-next';
import { callBus, onBusSignal, openSessionBus } from '../system/session_bus';
import type { DevToolsSession } from './pipe';

const SETTINGS = 'org.freedesktop.portal.Settings';
const NAMESPACE = 'org.freedesktop.appearance';
const KEY = 'color-scheme';
/** By the numbers of the desktop's setting; without a preference the browser decides by its own. */
const SCHEMES = ['', 'dark', 'light'];

/** Tells the page when the person at the desktop prefers dark or light windows; not every browser does. */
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
