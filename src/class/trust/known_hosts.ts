import { createHash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { requireHandle } from '../../common/common';
import { writeWholeFile } from '../../common/whole_file';
import { KnownLines } from './known_lines';
import { isPrivateAddress } from './private_address';

export interface ServerAddress {
  host: string;
  port: number;
  /**
   * The proxy or jump host on the way to the server, as "host:port"; empty or missing for a direct
   * connection.
   */
  road?: string | undefined;
}

export interface KnownKey {
  type: string;
  /** The public key in the form in which servers send it. */
  key: Buffer;
  /** True if the owner has withdrawn this key. A server that shows it is another one. */
  revoked: boolean;
}

const SSH_PORT = 22;

/**
 * The host keys that this machine trusts, in the format of OpenSSH's `known_hosts`, so that people can bring
 * their own file. It is read again after each change, so that edits count at once.
 */
export class KnownHosts {
  private read: { version: string; lines: KnownLines } | undefined;

  constructor(readonly file: string) {}

  /** Throws if the file exists but can't be read, since no server can be trusted then. */
  find(address: ServerAddress): KnownKey[] {
    return this.lines().find(nameOf(address)).map(keyOf);
  }

  /** Call this before `find`, since searching a long file would hold up all terminals. */
  async lookUp(address: ServerAddress): Promise<void> {
    await this.lines().lookUp(nameOf(address));
  }

  add(address: ServerAddress, key: Buffer, type = keyType(key)): void {
    this.write([...this.lines().all, `${nameOf(address)} ${type} ${key.toString('base64')}`]);
  }

  /** Forgets all trusted keys of a server. A revoked key stays revoked. */
  forget(address: ServerAddress): void {
    const lines = this.lines();
    const trusted = new Set(lines.find(nameOf(address)).filter((line) => !keyOf(line).revoked));
    this.write(lines.all.filter((line) => !trusted.has(line)));
  }

  private lines(): KnownLines {
    const state = statSync(this.file, { bigint: true, throwIfNoEntry: false });
    const version = state ? [state.ino, state.size, state.mtimeNs, state.ctimeNs].join(' ') : '';
    if (this.read?.version !== version) {
      const text = state ? readFileSync(this.file, 'utf8').trimEnd() : '';
      this.read = { version, lines: new KnownLines(text ? text.split(/\r?\n/) : [], this.read?.lines) };
    }
    return this.read.lines;
  }

  private write(lines: string[]): void {
    writeWholeFile(this.file, `${lines.join('\n')}\n`);
  }
}

const storeIn = (name: string) => {
  let latest: KnownHosts | undefined;
  return () => {
    const file = join(requireHandle('shell').facts.userData, name);
    if (latest?.file !== file) latest = new KnownHosts(file);
    return latest;
  };
};

export const knownHosts = storeIn('known_hosts');

/**
 * The same kind of file, for certificates and other facts about servers without SSH, which OpenSSH couldn't
 * read.
 */
export const knownServers = storeIn('known_servers');

/** The fingerprint in the form in which `ssh` and `ssh-keygen` show it. */
export function fingerprint(key: Buffer): string {
  return `SHA256:${createHash('sha256').update(key).digest('base64').replace(/=+$/, '')}`;
}

/** Reads the type of a public key. The key begins with the length of its type's name, and the name. */
export function keyType(key: Buffer): string {
  return key.toString('latin1', 4, 4 + key.readUInt32BE(0));
}

/**
 * Whether the way to the server is part of its name. Every office has a 192.168.1.1, so behind a proxy or a
 * jump host such an address is another server.
 */
export function isNamedByRoad({ host, road }: ServerAddress): boolean {
  return Boolean(road) && isPrivateAddress(host);
}

function nameOf(address: ServerAddress): string {
  const { host, port, road = '' } = address;
  const name = host.toLowerCase();
  const plain = port === SSH_PORT ? name : `[${name}]:${port}`;
  // Other characters in the address could end the name or turn it into a pattern.
  return isNamedByRoad(address) ? `via-${road.toLowerCase().replace(/[^\w.:[\]-]/g, '_')}/${plain}` : plain;
}

function keyOf(line: string): KnownKey {
  const fields = line.trim().split(/\s+/);
  const revoked = fields[0] === '@revoked';
  const [type = '', key = ''] = fields.slice(revoked ? 2 : 1);
  return { type, key: Buffer.from(key, 'base64'), revoked };
}
