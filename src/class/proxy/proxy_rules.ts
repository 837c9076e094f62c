/** Only tests call this file yet. */

import { Refusal } from '../../common/errors';
import { hostAndPort } from '../../rules/typed_address';
import type { ProxyServer } from './proxy_socket';

const TYPES = ['socks5', 'http', 'https'];

/** Describes a proxy as a rules text for the session of an embedded browser. */
export function toProxyRules({ type, host, port, username, password }: ProxyServer): string {
  if (!TYPES.includes(type)) throw new Refusal('Unsupported proxy type');
  const login =
    username && password ? `${encodeURIComponent(username)}:${encodeURIComponent(password)}@` : '';
  return `${type}://${login}${hostAndPort(host, port)}`;
}
