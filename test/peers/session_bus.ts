/** A session bus of a test's own, and the desktop services on it that our program talks to. */
import { spawn } from 'node:child_process';
import { type EventEmitter, once } from 'node:events';
import type { MessageBus } from '@jellybrick/dbus-next';
import * as dbus from '@jellybrick/dbus-next';
import { BusObject } from '../../src/shell/system/session_bus';

/** Its number, and what it shows. */
type MenuEntry = dbus.Variant<[number, Record<string, dbus.Variant>]>;

export interface SessionBus {
  /** For the environment of the program under test. */
  address: string;
  /** Another connection, for a stand-in service or a question. */
  connect(): Promise<MessageBus>;
  /**
   * Disconnects whatever `connect` has handed out, then ends the daemon.
   */
  close(): void;
}

export async function startSessionBus(): Promise<SessionBus> {
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // `--print-address` makes the daemon write its address to stdout, so the first output is both
  // the address and the sign to go on.
  const [text] = await once(daemon.stdout, 'data');
  const address = String(text).trim();
  const connections: MessageBus[] = [];
  return {
    address,
    async connect() {
      // An abstract socket's name begins with a NUL byte in place of a file path:
      // `unix:abstract=/tmp/x` becomes `unix:socket=\0/tmp/x`. An address without `abstract=`
      // stays as it is.
      const bus = dbus.sessionBus({ busAddress: address.replace('abstract=', 'socket=\0') });
      // Without a listener an `error` event would be thrown and end the test run.
      (bus as EventEmitter).on('error', () => {});
      // Noted before the handshake is over, so that `close` reaches a connection that is still
      // being made.
      connections.push(bus);
      await once(bus, 'connect');
      return bus;
    },
    close() {
      for (const bus of connections) bus.disconnect();
      daemon.kill();
    },
  };
}

/** A panel that shows tray icons: it keeps whoever registers, and clicks as a person does. */
export async function startPanel(session: SessionBus) {
  const bus = await session.connect();
  const owners: string[] = [];
  // The sender's unique bus name is only on the message, not among the arguments of the method
  // below. Returning false passes the call on, so that `Watcher` still answers it.
  bus.addMethodHandler((message: dbus.Message) => {
    if (message.member === 'RegisterStatusNotifierItem') owners.push(message.sender);
    return false;
  });
  class Watcher extends BusObject {
    readonly IsStatusNotifierHostRegistered = true;
    RegisterStatusNotifierItem(): void {}
  }
  Watcher.configureMembers({
    properties: { IsStatusNotifierHostRegistered: { signature: 'b', access: 'read' } },
    methods: { RegisterStatusNotifierItem: { inSignature: 's' } },
  });
  // The object stands before the name is taken, so whoever sees the name appear can register at
  // once.
  bus.export('/StatusNotifierWatcher', new Watcher('org.kde.StatusNotifierWatcher'));
  await bus.requestName('org.kde.StatusNotifierWatcher', 0);

  // Asks the icon that registered last, and gives the body of its reply as an array, empty when
  // there is none.
  const call = async (path: string, iface: string, member: string, signature: string, body: unknown[]) => {
    const destination = owners.at(-1);
    if (!destination) throw new Error('No tray icon has registered.');
    const message = new dbus.Message({ destination, path, interface: iface, member, signature, body });
    // biome-ignore lint/suspicious/noExplicitAny: what a service answers with is looked at by each test.
    return ((await bus.call(message))?.body ?? []) as any[];
  };
  const item = '/StatusNotifierItem';
  return {
    property: async (name: string) => {
      const iface = 'org.freedesktop.DBus.Properties';
      const [found] = await call(item, iface, 'Get', 'ss', ['org.kde.StatusNotifierItem', name]);
      return found.value;
    },
    activate: () => call(item, 'org.kde.StatusNotifierItem', 'Activate', 'ii', [0, 0]),
    async choose(label: string) {
      const path = await this.property('Menu');
      // Parent 0 is the root, depth -1 means all levels, and the empty list asks for all
      // properties. The reply is a revision and then the root as number, properties and children;
      // only these direct children are searched for the label.
      const [, [, , children]] = await call(path, 'com.canonical.dbusmenu', 'GetLayout', 'iias', [0, -1, []]);
      const found = children.find(({ value }: MenuEntry) => value[1].label?.value === label);
      const event = [found.value[0], 'clicked', new dbus.Variant('s', ''), 0];
      await call(path, 'com.canonical.dbusmenu', 'Event', 'isvu', event);
    },
  };
}

/** The desktop's file dialogs. `answer` decides what the person does with each; null leaves it open. */
export async function startFilePortal(session: SessionBus, answer: (title: string) => string[] | null) {
  const bus = await session.connect();
  const requests: { member: string; parent: string; title: string; options: Record<string, unknown> }[] = [];
  // A dialog has two answers: the call returns the path of a request at once, and what the person
  // chose follows as a `Response` signal from that path.
  bus.addMethodHandler((message: dbus.Message) => {
    if (message.interface !== 'org.freedesktop.portal.FileChooser') return false;
    const [parent, title, given] = message.body as [string, string, Record<string, dbus.Variant>];
    const { handle_token: token, ...rest } = Object.fromEntries(
      Object.entries(given).map(([name, variant]) => [name, variant.value]),
    );
    requests.push({ member: message.member, parent, title, options: rest });
    // The path follows the portal's convention, so a caller can work it out and listen before it
    // calls: sender `:1.42` with token `t` gives `request/1_42/t`.
    const sender = message.sender.slice(1).replaceAll('.', '_');
    const path = `/org/freedesktop/portal/desktop/request/${sender}/${token}`;
    bus.send(dbus.Message.newMethodReturn(message, 'o', [path]));
    const chosen = answer(title);
    if (chosen) {
      const uris = new dbus.Variant('as', chosen);
      // Code 0 means chosen and 1 cancelled, so an empty array from `answer` is a cancelled
      // dialog, while null sends no signal at all.
      const body = [chosen.length > 0 ? 0 : 1, { uris }];
      bus.send(dbus.Message.newSignal(path, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', body));
    }
    // True marks the call as handled, or the library would send an error reply of its own.
    return true;
  });
  await bus.requestName('org.freedesktop.portal.Desktop', 0);
  return { requests, die: () => bus.disconnect() };
}

/** The desktop's settings service, which tells programs whether the person prefers dark windows. */
export async function startColourScheme(session: SessionBus) {
  const bus = await session.connect();
  const namespace = 'org.freedesktop.appearance';
  // 0 is no preference, 1 dark and 2 light; it stays 0 until the returned function is first
  // called.
  let current = 0;
  const value = () => new dbus.Variant('u', current);
  bus.addMethodHandler((message: dbus.Message) => {
    if (message.interface !== 'org.freedesktop.portal.Settings') return false;
    const [space, key] = message.body;
    const isKnown = space === namespace && key === 'color-scheme';
    if (message.member !== 'Read' || !isKnown) return false;
    // `Read` wraps its result twice, a variant within a variant, whereas the signal below carries
    // the value in just one.
    bus.send(dbus.Message.newMethodReturn(message, 'v', [new dbus.Variant('v', value())]));
    return true;
  });
  // This is the name `startFilePortal` takes, too, and a bus gives it to one owner at a time.
  await bus.requestName('org.freedesktop.portal.Desktop', 0);
  return (scheme: 'dark' | 'light') => {
    // Changed before the signal goes out, so a program that reads again on hearing it gets the new
    // value.
    current = scheme === 'dark' ? 1 : 2;
    const body = [namespace, 'color-scheme', value()];
    const path = '/org/freedesktop/portal/desktop';
    bus.send(dbus.Message.newSignal(path, 'org.freedesktop.portal.Settings', 'SettingChanged', 'ssv', body));
  };
}
