/** The desktop's session bus. Importing this takes 60 ms, so the shell does it when it first needs to. */
import dbus, { type Message, type MessageBus } from 'dbus-next';

export async function openSessionBus(): Promise<MessageBus> {
  // The package opens abstract addresses only with a native part that we don't build; Node does it by itself.
  const busAddress = process.env.DBUS_SESSION_BUS_ADDRESS?.replace('abstract=', 'socket=\0');
  const bus = dbus.sessionBus({ busAddress });
  await new Promise<void>((resolve, reject) => {
    bus.on('connect', resolve);
    // Stays on: a bus that ends before us must not end the program.
    bus.on('error', reject);
  });
  return bus;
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
