import { get } from 'node:https';
import tls from 'node:tls';
import { buildSettings } from '../../common/build_settings';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import type { ProxyRecord } from '../../types/saved_proxy';
import { createProxySocket, type ProxyServer } from './proxy_socket';
import { toServer } from './saved_proxies';

/** The time limit from the first packet to the page's answer. */
const TIME_LIMIT_MS = 3000;

/**
 * Fetches a public page in the same way as connections go through this proxy. If that works, they work too.
 */
export async function tryProxy(proxy: ProxyRecord): Promise<void> {
  const server = toServer(proxy);
  let status: number;
  try {
    status = await fetchStatus(server);
  } catch (error) {
    throw new Refusal(say('FAILED_BECAUSE', { reason: reasonOf(error) }));
  }
  if (status !== 200) throw new Refusal(say('PROXY_STATUS', { status }));
}

/** Gives the status of the page's answer. An error status throws, as if the page couldn't be reached. */
async function fetchStatus(proxy: ProxyServer): Promise<number> {
  const page = new URL(buildSettings.proxyTestPage);
  const signal = AbortSignal.timeout(TIME_LIMIT_MS);
  const socket = await createProxySocket(proxy, page.hostname, Number(page.port || 443), {
    limitMs: TIME_LIMIT_MS,
  });
  return new Promise((resolve, reject) => {
    const createConnection = () => tls.connect({ socket, servername: page.hostname });
    const request = get(page, { createConnection, signal }, (response) => {
      const { statusCode: status = 0 } = response;
      response.destroy();
      if (status >= 200 && status < 300) resolve(status);
      else reject(new Refusal(say('PROXY_STATUS', { status })));
    });
    request.on('error', (error) => reject(signal.aborted ? new Refusal(say('PROXY_SILENT')) : error));
  });
}
