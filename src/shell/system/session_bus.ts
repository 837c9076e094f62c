/**
 * Connects to the desktop's session bus. The package takes 60 ms to load, so this module is imported only
 * when it is needed.
 */
import type { EventEmitter } from 'node:events';
import type { Message, MessageBus } from '@jellybrick/dbus-next';
import * as dbus from '@jellybrick/dbus-next';

export async function openSessionBus(): Promise<MessageBus> {
  // For abstract addresses, the package needs a native part that isn't built here. Node can open them itself
  // if they are written this way.
  const busAddress = process.env.DBUS_SESSION_BUS_ADDRESS?.replace('abstract=', 'socket=\0');
  const bus = dbus.sessionBus({ busAddress });
  await new Promise<void>((resolve, reject) => {
    bus.on('connect', () => resolve());
    // The listener stays, so that the program goes on if the bus ends before it. The package's types don't
    // have this event.
    (bus as EventEmitter).on('error', reject);
  });
  return bus;
}

/** An object on the bus whose members others can read and call. `configureMembers` lists those members. */
export class BusObject extends dbus.interface.Interface {
  constructor(name: string) {
    super(name);
    // The package sets these fields on each object to empty values, which hide the ones that were configured
    // for the class.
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

/** Calls the listener for each signal with these fields. The returned function ends that. */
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
      // The bus is gone, and the rule with it.
    });
  };
}
