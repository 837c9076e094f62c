import { newId, requireHandle } from '../../common/common';
import { messageOf } from '../../common/errors';
import { Terminal } from '../../entity/terminal';
import { type HostAccess, HostSystem } from '../../types/saved_host';
import { CodedError } from '../coded_error';
import { findRow } from '../database/rows';
import { SshClient } from './client';
import { PERSON, prepareConnection, requireAddress } from './prepare';

/** The interactive terminal sessions. From its creation to its end each client is found here. */
class SshSessions {
  private readonly sessions = new Map<string, SshClient>();
  /** Their connections are still being prepared. */
  private readonly pending = new Set<SshClient>();
  private generation = 0;

  /** Gives the session's id as soon as its handshake has begun; the rest arrives as events. */
  async open(fields: HostAccess): Promise<string> {
    const { generation } = this;
    const client = newClient();
    const { id } = client;
    this.pending.add(client);
    try {
      const options = await prepareConnection(fields, client, PERSON);
      if (generation !== this.generation) {
        options.transport?.destroy();
        throw new CodedError('连接已取消', 'SSH_CONNECTION_CANCELLED');
      }
      // Known before its handshake starts, so that it can be closed at any moment.
      this.sessions.set(id, client);
      try {
        client.createShell(
          options,
          () => this.sessions.get(id) === client,
          () => this.sessions.delete(id),
        );
      } catch (error) {
        this.sessions.delete(id);
        throw new Error(`连接失败:${messageOf(error)}`);
      }
      return id;
    } finally {
      this.pending.delete(client);
      if (this.sessions.get(id) !== client) client.disconnect();
    }
  }

  openSaved(hostId: string): Promise<string> {
    if (!hostId) throw new Error('id不能为空');
    const host = findRow(requireHandle('dataSource'), Terminal, hostId);
    if (!host) throw new Error('终端不存在');
    if (host.osType !== HostSystem.linux) throw new Error('必须是ssh终端');
    return this.open(host);
  }

  async test(fields: HostAccess): Promise<string> {
    requireAddress(fields);
    // Holds the way through a jump host.
    const client = newClient();
    try {
      return await client.test(await prepareConnection(fields, client, { ...PERSON, keepsAlive: false }));
    } finally {
      client.disconnect();
    }
  }

  get(id: string): SshClient | undefined {
    return this.sessions.get(id);
  }

  all(): Iterable<SshClient> {
    return this.sessions.values();
  }

  close(id: string): void {
    const client = this.sessions.get(id);
    // First, so that a shell that opens from now on is refused.
    this.sessions.delete(id);
    client?.disconnect();
  }

  closeAll(): void {
    this.generation += 1;
    const clients = new Set([...this.sessions.values(), ...this.pending]);
    this.sessions.clear();
    this.pending.clear();
    for (const client of clients) client.disconnect();
  }
}

export const sshSessions = new SshSessions();

function newClient(): SshClient {
  return new SshClient(newId());
}
