import { lookup } from 'node:dns/promises';
import { readFile } from 'node:fs/promises';
import { BlockList, isIP } from 'node:net';
import { networkInterfaces } from 'node:os';

/**
 * Addresses at which only this machine can be reached. Programs that listen there, this one too, trust
 * whoever connects.
 */
const LOOPBACK = new BlockList();
LOOPBACK.addSubnet('127.0.0.0', 8, 'ipv4');
LOOPBACK.addAddress('0.0.0.0', 'ipv4');
LOOPBACK.addAddress('::1', 'ipv6');
LOOPBACK.addAddress('::', 'ipv6');

/** How a socket that waits for connections is listed by Linux, after its port. */
const LISTENS = ' \\S+ 0A ';

/** Whether the host is an address of this machine, or a name that always means it. */
export function isOwnMachine(host: string): boolean {
  const version = isIP(host);
  if (version === 0) return /(^|\.)localhost\.?$/i.test(host);
  const family = version === 6 ? 'ipv6' : 'ipv4';
  return LOOPBACK.check(host, family) || ownAddresses().check(host, family);
}

/** A `BlockList` also recognises IPv4 addresses in their IPv6 form, which a plain comparison doesn't. */
function ownAddresses(): BlockList {
  const list = new BlockList();
  for (const { address, family } of Object.values(networkInterfaces()).flatMap((all) => all ?? []))
    list.addAddress(address, family === 'IPv6' ? 'ipv6' : 'ipv4');
  return list;
}

/**
 * The host to ask a proxy for. The proxy resolves names itself, and may know more of them. Only if the name
 * could lead to a program that listens on this machine, it is looked up here; the answer is empty if the name
 * isn't known.
 */
export async function addressForProxy(proxy: string, host: string, port: number): Promise<string> {
  const isSafe = isIP(host) !== 0 || !(await listensHere(port)) || !isOwnMachine(await addressOf(proxy));
  return isSafe ? host : addressOf(host);
}

async function addressOf(host: string): Promise<string> {
  const found = await lookup(host).catch(() => undefined);
  return found?.address ?? '';
}

/** Whether a program on this machine listens on the port. True if the system doesn't tell. */
async function listensHere(port: number): Promise<boolean> {
  const listener = new RegExp(`:${port.toString(16).toUpperCase().padStart(4, '0')}${LISTENS}`);
  const read = (table: string) => readFile(`/proc/net/${table}`, 'latin1').catch(() => undefined);
  const [ipv4, ipv6] = await Promise.all([read('tcp'), read('tcp6')]);
  return ipv4 === undefined || listener.test(ipv4) || listener.test(ipv6 ?? '');
}
