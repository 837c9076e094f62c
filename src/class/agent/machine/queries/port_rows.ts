import { isIP } from 'node:net';
import { itemsOf, linesOf, malformed, requireCount, requireOutputSize, requireRowCount } from './output';

export type PortProtocol = 'tcp' | 'udp';

/** An address at which a program can be reached. Whom the program talks to is never told. */
export interface NativePortRow {
  protocol: PortProtocol;
  /** A numeric address, at times with the network interface behind "%"; "*" for all addresses. */
  address: string;
  port: number;
  /** Null when the system doesn't tell which process it is. */
  pid: number | null;
}

const LINUX_STATES: Record<string, PortProtocol> = { 'tcp LISTEN': 'tcp', 'udp UNCONN': 'udp' };

export function parseNativeLinuxPorts(text: string): NativePortRow[] {
  return asPorts(
    linesOf(text).map((line) => {
      const fields = line.trim().split(/\s+/);
      const [kind, state, received = '', sent = '', local = ''] = fields;
      const protocol = LINUX_STATES[`${kind} ${state}`];
      if (fields.length !== 6 || !protocol) throw malformed();
      for (const queue of [received, sent]) requireCount(queue);
      return { protocol, ...endpointOf(local), pid: null };
    }),
  );
}

export function parseNativeWindowsPorts(text: string): NativePortRow[] {
  return asPorts(
    itemsOf(text).map(({ Protocol: protocol, LocalAddress, LocalPort, OwningProcess }) => {
      if (protocol !== 'tcp' && protocol !== 'udp') throw malformed();
      return {
        protocol,
        address: requireAddress(LocalAddress),
        port: requirePort(LocalPort),
        pid: requireCount(OwningProcess),
      };
    }),
  );
}

/** Each line is a process, or one socket of the process above it. */
export function parseNativeMacPorts(text: string, protocol: PortProtocol): NativePortRow[] {
  requireOutputSize(text);
  const rows: NativePortRow[] = [];
  let pid: number | null = null;
  for (const line of text.split('\n')) {
    if (line === '') continue;
    if (!line.endsWith('\0')) throw malformed();
    const fields = line.slice(0, -1).split('\0');
    if (line.startsWith('p')) {
      if (fields.length !== 1) throw malformed();
      pid = requireCount(line.slice(1, -1));
      continue;
    }
    const {
      f: descriptor,
      P: kind,
      n: name,
    } = Object.fromEntries(fields.map((field) => [field[0], field.slice(1)]));
    if (pid === null || fields.length !== 3 || !descriptor || !name || kind !== protocol.toUpperCase())
      throw malformed();
    if (protocol === 'udp' && isUnreachable(name)) continue;
    rows.push({ protocol, ...endpointOf(name), pid });
  }
  return asPorts(requireRowCount(rows));
}

/** Whether a socket is connected to one peer, or has no port so far, which is written as "0" or "*". */
const isUnreachable = (name: string) => name.includes('->') || /:[0*]$/.test(name);

function endpointOf(text: string): Pick<NativePortRow, 'address' | 'port'> {
  const colon = text.lastIndexOf(':');
  // The network interface can stand within the brackets or behind them.
  const address = text.slice(0, Math.max(colon, 0)).replace(/^\[([^[\]]*)\]/, '$1');
  return { address: requireAddress(address), port: requirePort(text.slice(colon + 1)) };
}

const MAX_ADDRESS_LENGTH = 256;

function requireAddress(value: unknown): string {
  if (typeof value !== 'string' || value.length > MAX_ADDRESS_LENGTH) throw malformed();
  const [address = '', scope, ...more] = value.split('%');
  const isScope = scope === undefined || /^[\w.-]{1,64}$/.test(scope);
  if ((address !== '*' && !isIP(address)) || !isScope || more.length > 0) throw malformed();
  return value;
}

function requirePort(value: unknown): number {
  const port = requireCount(value);
  if (port < 1 || port > 65_535) throw malformed();
  return port;
}

/** Sorts the ports and drops duplicates, since several sockets of one program can share a port. */
function asPorts(rows: NativePortRow[]): NativePortRow[] {
  const distinct = new Map(
    rows.map((row) => [`${row.protocol} ${row.port} ${row.address} ${row.pid}`, row] as const),
  );
  return [...distinct.values()].sort(
    (a, b) =>
      compare(a.protocol, b.protocol) ||
      a.port - b.port ||
      compare(a.address, b.address) ||
      (a.pid ?? -1) - (b.pid ?? -1),
  );
}

const compare = (a: string, b: string) => Number(a > b) - Number(a < b);
