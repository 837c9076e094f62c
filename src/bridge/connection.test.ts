/*
 * Runs a `Connection` against a WebSocket server in the same process, where the test plays the
 * main process's side. All listeners write to one shared list. `send` empties it after each event,
 * so each expected text shows who heard that event, in order.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { expect, test, vi } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { until } from '../../test/peers/until';
import { Connection } from './connection';
import { encodeMessages } from './wire';

// `Connection.open` looks up the global `WebSocket` when it runs, so this must come first.
vi.stubGlobal('WebSocket', WebSocket);

test('an event reaches all who listen when it comes, and a call without an answer fails', async () => {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  await once(server, 'listening');
  const connected = once(server, 'connection');
  const connection = new Connection();
  await connection.open(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
  const [socket] = (await connected) as [WebSocket];

  const heard: string[] = [];
  const listen = (name: string, channel = 'ssh') =>
    connection.listen(channel, (payload) => heard.push(`${name} ${payload}`));
  const same = (payload: unknown) => heard.push(`same ${payload}`);
  // Changes the list of `ssh` during the delivery of `a`. That delivery goes on over the old list,
  // so `late` first hears `b`.
  const stopOnce = connection.listen('ssh', () => {
    stopOnce();
    listen('late');
  });
  const stopFirst = listen('first');
  connection.listen('ssh', same);
  const stopSame = connection.listen('ssh', same);
  listen('elsewhere', 'sync');

  const send = async (payload: string) => {
    const [frame = ''] = encodeMessages([['event', 'ssh', payload]]);
    socket.send(frame);
    await until(() => expect(heard.at(-1)).toContain(payload));
    return heard.splice(0).join(', ');
  };
  expect(await send('a')).toBe('first a, same a, same a');
  stopFirst();
  stopSame();
  // Removes nothing more, since each `listen` wraps the callback in its own function. The other
  // `same` stays.
  stopSame();
  expect(await send('b')).toBe('same b, late b');

  const call = connection.call('Hosts:remove', ['web']);
  socket.once('message', () => socket.terminate());
  expect(await call).toEqual({ ok: false, code: 'NO_ANSWER', error: expect.any(String) });
  server.close();
});
