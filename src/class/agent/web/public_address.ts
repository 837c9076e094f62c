/**
 * Decides which addresses of the web are public. Everything else is somebody's own, and no page may lead the
 * agent there.
 */

import { BlockList, isIP } from 'node:net';
import { networkInterfaces } from 'node:os';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';

const MAX_URL_LENGTH = 2048;

const CLOSED = new BlockList();
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 16],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const) {
  CLOSED.addSubnet(network, prefix, 'ipv4');
}
for (const [network, prefix] of [
  // This network translates to IPv4 addresses of its own site.
  ['64:ff9b:1::', 48],
  ['fc00::', 7],
  ['fe80::', 10],
  ['fec0::', 10],
  ['ff00::', 8],
] as const) {
  CLOSED.addSubnet(network, prefix, 'ipv6');
}

/** IPv6 addresses that stand for an IPv4 one, and the place of its first half in them. */
const CARRIERS = [
  { prefix: '0:0:0:0:0:0:', place: 6 },
  { prefix: '0:0:0:0:0:ffff:', place: 6 },
  { prefix: '0:0:0:0:ffff:0:', place: 6 },
  { prefix: '64:ff9b:0:0:0:0:', place: 6 },
  { prefix: '2002:', place: 1 },
];

/**
 * With IPv6 every printer has a public address. This many of its bits are the same for all machines behind
 * one router.
 */
const SHARED_BITS = 64;

/**
 * This machine's own addresses, which may be public, and those beside it. They are read anew each time, since
 * they change with the network.
 */
function addressesAround(): BlockList {
  const list = new BlockList();
  for (const { address, family, internal } of Object.values(networkInterfaces()).flatMap(
    (all) => all ?? [],
  )) {
    const version = family === 'IPv6' ? 'ipv6' : 'ipv4';
    // The internal address `::1` is added alone, because all of IPv4 stands beside it.
    if (version === 'ipv6' && !internal) list.addSubnet(address, SHARED_BITS, version);
    else list.addAddress(address, version);
  }
  return list;
}

export function isPublicWebAddress(address: string): boolean {
  if (isIP(address) === 4) return !CLOSED.check(address, 'ipv4') && !addressesAround().check(address, 'ipv4');
  const url = `http://[${address}]`;
  // An address with a zone is one of this machine's own networks, and no URL.
  if (isIP(address) !== 6 || !URL.canParse(url)) return false;
  const groups = groupsOf(new URL(url).hostname.slice(1, -1));
  const carrier = CARRIERS.find(({ prefix }) => groups.join(':').startsWith(prefix));
  if (!carrier) return !CLOSED.check(address, 'ipv6') && !addressesAround().check(address, 'ipv6');
  const bytes = groups.slice(carrier.place, carrier.place + 2).flatMap((group) => {
    const value = Number.parseInt(group, 16);
    return [value >> 8, value & 0xff];
  });
  return isPublicWebAddress(bytes.join('.'));
}

/** All eight groups of an address that is written as short as it can be. */
function groupsOf(address: string): string[] {
  const [start = [], end = []] = address.split('::').map((part) => part.split(':').filter(Boolean));
  return [...start, ...Array<string>(8 - start.length - end.length).fill('0'), ...end];
}

/**
 * The address in the form in which it is requested. The name of a host is judged only when it is connected
 * to.
 */
export function normalizePublicWebUrl(value: unknown): string {
  const isAddress =
    typeof value === 'string' &&
    value.length <= MAX_URL_LENGTH &&
    !/[\0\r\n]/.test(value) &&
    URL.canParse(value);
  if (!isAddress) throw new Refusal(say('AGENT_PAGE_ADDRESS_INVALID'));
  const url = new URL(value);
  if (url.protocol !== 'http:' && url.protocol !== 'https:')
    throw new Refusal(say('AGENT_PAGE_ADDRESS_KIND'));
  if (url.username || url.password) throw new Refusal(say('AGENT_PAGE_ADDRESS_LOGIN'));
  const host = url.hostname.replace(/^\[(.*)\]$/, '$1');
  if (!host || host === 'localhost' || host.endsWith('.local'))
    throw new Refusal(say('AGENT_PAGE_ADDRESS_HOST'));
  if (!['', '80', '443'].includes(url.port)) throw new Refusal(say('AGENT_PAGE_ADDRESS_PORT'));
  if (isIP(host) && !isPublicWebAddress(host)) throw new Refusal(say('AGENT_PAGE_ADDRESS_PRIVATE'));
  url.hash = '';
  return url.href;
}
