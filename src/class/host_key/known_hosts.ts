import { createHash, createHmac } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { requireHandle } from '../../common/common';
import { writeWholeFile } from '../storage/whole_file';
import { isPrivateAddress } from './private_address';

export interface ServerAddress {
  host: string;
  port: number;
  /** The proxy or jump host on the way there, as "host:port"; nothing for the direct way. */
  road?: string | undefined;
}

export interface KnownKey {
  type: string;
  /** The public key as servers send it. */
  key: Buffer;
  /** The owner has withdrawn this key: whoever shows it is somebody else. */
  revoked: boolean;
}

const SSH_PORT = 22;

/**
 * The host keys that this machine trusts, in the form of OpenSSH's `known_hosts`, so that a person can
 * bring their own file along. It is read anew each time: it is small, and edits count at once.
 */
export class KnownHosts {
  constructor(private readonly file: string) {}

  /** Fails when the file is there but cannot be read: then nobody is to be trusted. */
  find(address: ServerAddress): KnownKey[] {
    return this.lines().flatMap((line) => {
      const entry = parseLine(line);
      return entry && matches(entry.hosts, address) ? [entry.known] : [];
    });
  }

  add(address: ServerAddress, key: Buffer): void {
    this.write([...this.lines(), `${nameOf(address)} ${keyType(key)} ${key.toString('base64')}`]);
  }

  /** Forgets every trusted key of a server; a revoked one stays revoked. */
  forget(address: ServerAddress): void {
    this.write(
      this.lines().filter((line) => {
        const entry = parseLine(line);
        return !entry || entry.known.revoked || !matches(entry.hosts, address);
      }),
    );
  }

  private lines(): string[] {
    try {
      const text = readFileSync(this.file, 'utf8').trimEnd();
      return text ? text.split(/\r?\n/) : [];
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
      throw error;
    }
  }

  private write(lines: string[]): void {
    writeWholeFile(this.file, `${lines.join('\n')}\n`);
  }
}

export function knownHosts(): KnownHosts {
  return new KnownHosts(join(requireHandle('shell').facts.userData, 'known_hosts'));
}

/** The form in which `ssh` and `ssh-keygen` show it. */
export function fingerprint(key: Buffer): string {
  return `SHA256:${createHash('sha256').update(key).digest('base64').replace(/=+$/, '')}`;
}

/** A public key begins with the length and the name of its type. */
export function keyType(key: Buffer): string {
  return key.toString('latin1', 4, 4 + key.readUInt32BE(0));
}

/** Every office has a 192.168.1.1, so behind a proxy or a jump host such an address is another server. */
export function isNamedByRoad({ host, road }: ServerAddress): boolean {
  return Boolean(road) && isPrivateAddress(host);
}

function nameOf(address: ServerAddress): string {
  const { host, port, road = '' } = address;
  const name = host.toLowerCase();
  const plain = port === SSH_PORT ? name : `[${name}]:${port}`;
  // What else may stand in an address would end the name or make a pattern of it.
  return isNamedByRoad(address) ? `via-${road.toLowerCase().replace(/[^\w.:[\]-]/g, '_')}/${plain}` : plain;
}

/** Certificate authorities are passed over: we ask servers for plain keys only. */
function parseLine(line: string): { hosts: string; known: KnownKey } | null {
  const fields = line.trim().split(/\s+/);
  const marker = fields[0]?.startsWith('@') ? fields.shift() : undefined;
  const [hosts = '', type = '', key = ''] = fields;
  if (!key || hosts.startsWith('#') || (marker && marker !== '@revoked')) return null;
  return { hosts, known: { type, key: Buffer.from(key, 'base64'), revoked: marker !== undefined } };
}

/** `hosts` is a hashed name, or names and patterns of which one that begins with "!" excludes. */
function matches(hosts: string, address: ServerAddress): boolean {
  const name = nameOf(address);
  if (hosts.startsWith('|1|')) {
    const [salt = '', hash = ''] = hosts.slice(3).split('|');
    return createHmac('sha1', Buffer.from(salt, 'base64')).update(name).digest('base64') === hash;
  }
  const patterns = hosts.toLowerCase().split(',');
  return (
    patterns.some((pattern) => !pattern.startsWith('!') && fits(pattern, name)) &&
    !patterns.some((pattern) => pattern.startsWith('!') && fits(pattern.slice(1), name))
  );
}

function fits(pattern: string, name: string): boolean {
  if (!/[*?]/.test(pattern)) return pattern === name;
  const expression = pattern
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '.*')
    .replaceAll('?', '.');
  return new RegExp(`^${expression}$`).test(name);
}
