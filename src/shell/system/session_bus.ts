/** The desktop's session bus. Importing this takes 60 ms, so the shell does it when it first needs to. */
import type { EventEmitter } from 'node:events';
import type { Message, MessageBus } from '@jellybrick/dbus-next';
import * as dbus from '@jellybrick/dbus-next';

export async function openSessionBus(): Promise<MessageBus> {
  // The package opens abstract addresses only with a native part that we don't build; Node does it by itself.
  const busAddress = process.env.DBUS_SESSION_BUS_ADDRESS?.replace('abstract=', 'socket=\0');
  const bus = dbus.sessionBus({ busAddress });
  await new Promise<void>((resolve, reject) => {
    bus.on('connect', () => resolve());
    // Stays on: a bus that ends before us must not end the program. The package's types know nothing of it.
    (bus as EventEmitter).on('error', reject);
  });
  return bus;
}

/** What others on the bus may read and call, as `configureMembers` says. */
export class BusObject extends dbus.interface.Interface {
  constructor(name: string) {
    super(name);
    // The package covers what it has configured for the class with empty fields of each object.
    for (const field of ['$properties', '$methods', '$signals']) Reflect.deleteProperty(this, field);
  }
}

export interface BusCall {
  destination: string;
  path: string;
  interface: string;
  member: string;
  signature?: string;
  body?: unknown[];
}

export async function callBus(bus: MessageBus, call: BusCall): Promise<unknown[]> {
  const answer = await bus.call(new dbus.Message(call));
  return answer?.body ?? [];
}

const DAEMON = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

/** Calls back for each signal that has the given fields, until the returned function is called. */
export async function onBusSignal(
  bus: MessageBus,
  fields: { interface: string; member: string; path?: string },
  listener: (body: unknown[]) => void,
): Promise<() => void> {
  const receive = (message: Message) => {
    const fits = Object.entries(fields).every(([key, value]) => message[key as keyof Message] === value);
    if (fits) listener(message.body);
  };
  bus.on('message', receive);
  const rule = ["type='signal'", ...Object.entries(fields).map(([key, value]) => `${key}='${value}'`)].join();
  await callBus(bus, { ...DAEMON, member: 'AddMatch', signature: 's', body: [rule] });
  return () => {
    bus.off('message', receive);
    callBus(bus, { ...DAEMON, member: 'RemoveMatch', signature: 's', body: [rule] }).catch(() => {
      // The bus has gone, and the rule with it.
    });
  };
}
