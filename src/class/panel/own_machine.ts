import { lookup } from 'node:dns/promises';
import { readFile } from 'node:fs/promises';
import { BlockList, isIP } from 'node:net';
import { networkInterfaces } from 'node:os';

/** Whatever listens here, this program too, takes what comes for its own machine's. */
const LOOPBACK = new BlockList();
LOOPBACK.addSubnet('127.0.0.0', 8, 'ipv4');
LOOPBACK.addAddress('0.0.0.0', 'ipv4');
LOOPBACK.addAddress('::1', 'ipv6');
LOOPBACK.addAddress('::', 'ipv6');

/** What Linux writes for a socket that waits for connections, after its port. */
const LISTENS = ' \\S+ 0A ';

/** By its address, or by a name that always means it. */
export function isOwnMachine(host: string): boolean {
  const version = isIP(host);
  if (version === 0) return /(^|\.)localhost\.?$/i.test(host);
  const family = version === 6 ? 'ipv6' : 'ipv4';
  return LOOPBACK.check(host, family) || ownAddresses().check(host, family);
}

/** Unlike a plain comparison, a list also knows them by the form that IPv6 has for an address of IPv4. */
function ownAddresses(): BlockList {
  const list = new BlockList();
  for (const { address, family } of Object.values(networkInterfaces()).flatMap((all) => all ?? []))
    list.addAddress(address, family === 'IPv6' ? 'ipv6' : 'ipv4');
  return list;
}

/**
 * What to ask a proxy for. It finds out itself what a name means, and may know more names than we do. Only where that
 * could lead to something that listens on this machine, the name is looked up here; empty when it means nothing.
 */
export async function addressForProxy(proxy: string, host: string, port: number): Promise<string> {
  const isSafe = isIP(host) !== 0 || !(await listensHere(port)) || !isOwnMachine(await addressOf(proxy));
  return isSafe ? host : addressOf(host);
}

async function addressOf(host: string): Promise<string> {
  const found = await lookup(host).catch(() => undefined);
  return found?.address ?? '';
}

/** Where the system doesn't tell, something may. */
async function listensHere(port: number): Promise<boolean> {
  const listener = new RegExp(`:${port.toString(16).toUpperCase().padStart(4, '0')}${LISTENS}`);
  const read = (table: string) => readFile(`/proc/net/${table}`, 'latin1').catch(() => undefined);
  const [ipv4, ipv6] = await Promise.all([read('tcp'), read('tcp6')]);
  return ipv4 === undefined || listener.test(ipv4) || listener.test(ipv6 ?? '');
}
