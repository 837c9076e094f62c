/*
 * Shows a tray icon by putting two objects on the session bus, one for the icon and one for its
 * menu, and announcing the first to the desktop's watcher. The panel then reads the properties and
 * calls Activate on a click, which the tray object passes on as events. One connection carries all
 * of this. It belongs to the tray, and closing it ends the icon.
 */
import { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { basename, dirname, extname } from 'node:path';
import type { MessageBus } from '@jellybrick/dbus-next';
import type { ShellTray, TrayOptions } from '../types';
import { BusObject, callBus, onBusSignal, openSessionBus } from './session_bus';
import { StatusMenu } from './status_menu';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/StatusNotifierItem/Menu';

/** Creates the program's icon in the tray of a Linux desktop. Fails if no panel shows such icons. */
export async function createStatusItem(options: TrayOptions): Promise<ShellTray> {
  // Checked before the bus is opened, so this failure leaves nothing to close.
  if (!existsSync(options.picture)) throw new Error(`托盘图标加载失败: ${options.picture}`);
  const bus = await openSessionBus();
  try {
    await requirePanel(bus);
    const tray = new StatusTray(bus);
    // Both objects must be on the bus before the registration, since the panel may read them as
    // soon as it hears of the icon.
    bus.export(ITEM_PATH, new StatusItem(options, () => tray.activate()));
    bus.export(MENU_PATH, new StatusMenu(options.menu));
    await register(bus);
    // After the panel was restarted, the icon has to be registered again.
    await onBusSignal(
      bus,
      { interface: 'org.freedesktop.DBus', member: 'NameOwnerChanged' },
      ([name, , owner]) => {
        // The signal carries the name, its old owner and its new one. It also comes when the
        // watcher goes away, but then there is no new owner and nothing to register with.
        if (name === WATCHER && owner)
          register(bus).catch((error) => console.error('托盘图标未能恢复：', error));
      },
    );
    return tray;
  } catch (error) {
    // Without this, the open connection would outlive the failed attempt, and nobody would hold
    // it.
    bus.disconnect();
    throw error;
  }
}

const WATCHER_OBJECT = { destination: WATCHER, path: '/StatusNotifierWatcher' };

async function requirePanel(bus: MessageBus): Promise<void> {
  // The answer to "Get" is a variant, so the boolean is in its "value".
  const [isShown] = (await callBus(bus, {
    ...WATCHER_OBJECT,
    interface: 'org.freedesktop.DBus.Properties',
    member: 'Get',
    signature: 'ss',
    body: [WATCHER, 'IsStatusNotifierHostRegistered'],
  })) as [{ value: boolean }];
  if (!isShown.value) throw new Error('当前桌面没有显示托盘图标的面板');
}

async function register(bus: MessageBus): Promise<void> {
  await callBus(bus, {
    ...WATCHER_OBJECT,
    interface: WATCHER,
    member: 'RegisterStatusNotifierItem',
    signature: 's',
    body: [ITEM_PATH],
  });
}

class StatusTray extends EventEmitter<{ click: []; 'double-click': [] }> implements ShellTray {
  constructor(private readonly bus: MessageBus) {
    super();
  }

  /**
   * Sends both events, since the panel reports only one click, and decides itself which kind of click that
   * is.
   */
  activate(): void {
    this.emit('click');
    this.emit('double-click');
  }

  destroy(): void {
    // The exported objects and the signal listener live on this connection, so they need no
    // separate removal.
    this.bus.disconnect();
  }
}

/** The object on the bus from which the panel reads the icon, and to which it reports clicks. */
class StatusItem extends BusObject {
  /**
   * These names are what the panel asks for. Each must also be in the list given to
   * configureMembers, with a signature that fits its value.
   */
  readonly Category = 'ApplicationStatus';
  readonly Id = 'kv-term';
  readonly Status = 'Active';
  readonly Menu = MENU_PATH;
  /**
   * Tells the panel that a click is to call Activate, not just open the menu.
   */
  readonly ItemIsMenu = false;
  readonly Title: string;
  readonly IconName: string;
  readonly IconThemePath: string;
  readonly ToolTip: unknown[];

  constructor(
    { picture, tooltip }: TrayOptions,
    private readonly onActivate: () => void,
  ) {
    super('org.kde.StatusNotifierItem');
    this.Title = tooltip;
    // The icon is given as a name and the folder to search: "/opt/kv/tray.png" becomes "tray" and
    // "/opt/kv".
    this.IconName = basename(picture, extname(picture));
    this.IconThemePath = dirname(picture);
    // In the order of the signature: icon name, pictures, title and text. Only the title is
    // filled.
    this.ToolTip = ['', [], tooltip, ''];
  }

  Activate(): void {
    this.onActivate();
  }
}

const readable = (signature: string) => ({ signature, access: 'read' as const });

// Runs when the module loads, before an icon can be created. The signature "ii" stands for the
// click's position, which the method doesn't take.
StatusItem.configureMembers({
  properties: {
    Category: readable('s'),
    Id: readable('s'),
    Title: readable('s'),
    Status: readable('s'),
    IconName: readable('s'),
    IconThemePath: readable('s'),
    ToolTip: readable('(sa(iiay)ss)'),
    ItemIsMenu: readable('b'),
    Menu: readable('o'),
  },
  methods: { Activate: { inSignature: 'ii' } },
});
