import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { ANY_SUCCESS, createProxySocket, type ProxyServer } from '../proxy/proxy_socket';

/** The time limit for a proxy, and the answers that count as a success, as in a browser. */
const PROXY_MANNERS = { limitMs: 30_000, success: ANY_SUCCESS };

/** Connects to a panel as a browser would, through the proxy if there is one. The socket may be paused. */
export async function connectTo(
  host: string,
  port: number,
  proxy: ProxyServer | undefined,
  signal?: AbortSignal,
): Promise<Socket> {
  if (proxy) {
    const socket = await createProxySocket(proxy, host, port, PROXY_MANNERS);
    // The caller has stopped waiting.
    if (signal?.aborted) socket.destroy();
    return socket;
  }
  const socket = connect({ host, port, noDelay: true, signal });
  await once(socket, 'connect');
  return socket.on('error', () => {});
}
