import { ProxyProtocol } from '../../types/saved_proxy';

export const PROXY_PROTOCOLS = [
  { value: ProxyProtocol.http, label: 'HTTP', port: 80 },
  { value: ProxyProtocol.https, label: 'HTTPS', port: 443 },
  { value: ProxyProtocol.socks5, label: 'SOCKS5', port: 1080 },
];

export function protocolLabel(protocol: number): string {
  return PROXY_PROTOCOLS.find(({ value }) => value === protocol)?.label ?? '-';
}
