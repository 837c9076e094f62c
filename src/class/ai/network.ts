import { promisify } from 'node:util';
import { Agent, buildConnector, type Dispatcher, ProxyAgent } from 'undici';
import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import type { AiProviderRow } from '../../types/ai_provider';
import type { Transaction } from '../database/open';
import { addressOf, createProxySocket, type ProxyServer } from '../proxy/proxy_socket';
import { readProxy, toServer } from '../proxy/saved_proxies';
import { createAiLookup, createCloudflareDohResolver, isGuarded, nameServiceTls } from './name_lookup';

export type AiRoute = Pick<AiProviderRow, 'source' | 'vendor' | 'proxyType' | 'proxyId'>;

/** How requests to a provider go out. Whoever asks closes it. */
export function createAiNetworkConfig(provider: AiRoute): Dispatcher {
  const proxy = findAiProxy(requireHandle('dataSource'), provider.proxyType, provider.proxyId);
  if (!proxy) return new Agent({ connect: { lookup: createAiLookup(provider) } });
  if (proxy.type !== 'socks5') return openHttpProxy(proxy);
  const toResolver = socksConnector(proxy, async (host) => host, nameServiceTls());
  // One question, one connection, since nobody closes it.
  const resolver = createCloudflareDohResolver(new Agent({ connect: toResolver, pipelining: 0 }));
  const lookup = promisify(createAiLookup(provider, resolver));
  // Any other name is for the proxy to find: it may know more than this machine.
  const addressFor = async (host: string) =>
    isGuarded(provider, host) ? String(await lookup(host, {})) : host;
  return new Agent({ connect: socksConnector(proxy, addressFor) });
}

/** The proxy that a provider's settings name; undefined for a direct connection. */
export function findAiProxy(tx: Transaction, proxyType: number, proxyId: string): ProxyServer | undefined {
  if (proxyType === 0) return undefined;
  if (proxyType !== 1) throw new Refusal('请选择正确的代理类型');
  if (!proxyId) throw new Refusal('代理ID不可为空');
  return toServer(readProxy(tx, proxyId));
}

/** The login is no part of the address, which an error may repeat. */
function openHttpProxy({ type, host, port, username, password }: ProxyServer): Dispatcher {
  const login = Buffer.from(`${username}:${password}`).toString('base64');
  return new ProxyAgent({
    uri: `${type}://${addressOf(host, port)}`,
    ...(username && { token: `Basic ${login}` }),
  });
}

function socksConnector(
  proxy: ProxyServer,
  addressFor: (host: string) => Promise<string>,
  tls: buildConnector.BuildOptions = {},
): buildConnector.connector {
  const secure = buildConnector(tls);
  const open = async ({ hostname, port, protocol }: buildConnector.Options) =>
    createProxySocket(proxy, await addressFor(hostname), Number(port || (protocol === 'https:' ? 443 : 80)));
  return (options, callback) => {
    open(options).then(
      (httpSocket) => {
        if (options.protocol === 'https:') secure({ ...options, httpSocket }, callback);
        else callback(null, httpSocket);
      },
      (error) => callback(error, null),
    );
  };
}
