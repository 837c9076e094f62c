import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { ANY_SUCCESS, createProxySocket, type ProxyServer } from '../proxy/proxy_socket';

/** What a browser lets a proxy do. */
const PROXY_MANNERS = { limitMs: 30_000, success: ANY_SUCCESS };

/** Reaches a panel as a browser would, through the proxy if there is one. The socket may rest. */
export async function connectTo(
  host: string,
  port: number,
  proxy: ProxyServer | undefined,
  signal?: AbortSignal,
): Promise<Socket> {
  if (proxy) {
    const socket = await createProxySocket(proxy, host, port, PROXY_MANNERS);
    // Nobody waits for it any more.
    if (signal?.aborted) socket.destroy();
    return socket;
  }
  const socket = connect({ host, port, noDelay: true, signal });
  await once(socket, 'connect');
  return socket.on('error', () => {});
}
