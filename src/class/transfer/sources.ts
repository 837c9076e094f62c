import { setImmediate as nextTurn } from 'node:timers/promises';
import { sha256 } from '../../common/digest';
import { isToldByHistory, TransferError, transferErrorCode } from '../../common/transfer_error';
import { PackedList, piecesOf } from '../../types/packed_list';
import { readPlace } from '../place';
import type { TransferConnection } from './connection';
import { connectTo, findConnection, isClosing, openConnections, requireLiveConnection } from './connections';
import type { TransferHistory } from './history';
import { transferRecord, transferText } from './requests';
import { findSaved, isSavedFtp, SAVED_HOST, savedHostOf } from './saved_servers';
import { MAX_LABEL_LENGTH } from './state';
import type {
  TransferSource,
  TransferSourceList,
  TransferSourceView,
  TransferTaskDto,
  TransferTaskList,
} from './types';

const PACKED_AT_ONCE = 300;

/**
 * Tells which source an open session belongs to. A saved host that has been pointed elsewhere since is
 * another server, so its connection loses the source.
 */
export class TransferSources {
  private readonly links = new Map<TransferConnection, string>();

  constructor(private readonly history: () => TransferHistory) {}

  /** The ids of the sources that open sessions belong to. */
  linked(): Iterable<string> {
    return this.links.values();
  }

  connectedTermIds(sourceId: string): string[] {
    const connections = openConnections();
    return connections.filter((one) => this.links.get(one) === sourceId).map(({ id }) => id);
  }

  view({ fingerprint: _, ...source }: TransferSource): TransferSourceView {
    return { ...source, connectedTermIds: this.connectedTermIds(source.sourceId) };
  }

  /**
   * Gives the source of a connection; undefined while its server has no history. Unlike `ensure`, this never
   * makes one.
   */
  find(connection: TransferConnection): TransferSource | undefined {
    return this.link(connection, false);
  }

  /** Gives the source of a connection. The first transfer with a server makes its source. */
  ensure(connection: TransferConnection): TransferSource {
    const source = this.link(connection, true);
    if (!source) throw new TransferError('SFTP_TRANSFER_DISCONNECTED');
    return source;
  }

  /** Gives an open session with a task's own server: the one that is named, or any. */
  requireConnection(sourceId: string, termId?: unknown): TransferConnection {
    if (termId === undefined || termId === null) {
      const connection = this.connectionOf(sourceId);
      if (!connection) throw new TransferError('SFTP_TRANSFER_DISCONNECTED');
      return connection;
    }
    const connection = requireLiveConnection(termId);
    if (this.find(connection)?.sourceId !== sourceId)
      throw new TransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
    return connection;
  }

  connectionOf(sourceId: string): TransferConnection | undefined {
    return openConnections().find((connection) => {
      try {
        return this.find(connection)?.sourceId === sourceId;
      } catch (error) {
        if (isNoMatch(error)) return false;
        throw error;
      }
    });
  }

  /** Connects once more by the saved host, if that still leads to the same server. */
  async openFor(sourceId: string): Promise<TransferConnection> {
    const { serverId, fingerprint } = this.history().source(sourceId);
    if (serverId === null) throw new TransferError('SFTP_TRANSFER_DISCONNECTED');
    const saved = findSaved(serverId);
    if (!saved || fingerprintOf(saved.place) !== fingerprint) {
      throw new TransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
    }
    const { id } = await connectTo(serverId);
    return this.requireConnection(sourceId, id);
  }

  /** Takes a host that was deleted or changed out of the connected ones. */
  verify(): void {
    for (const connection of openConnections()) {
      try {
        this.find(connection);
      } catch (error) {
        if (!isNoMatch(error)) throw error;
      }
    }
  }

  /**
   * Finds the source that the page asks for; null while its server has no history. No connection is opened
   * for this, and no address is taken from the page.
   */
  async resolve(query: unknown): Promise<TransferSourceView | null> {
    const { termId, connectionKey, serverId } = parseQuery(query);
    const key = connectionKey ?? (serverId === undefined ? undefined : SAVED_HOST + serverId);
    const connection =
      termId === undefined
        ? openConnections().find((candidate) => candidate.connectionKey === key)
        : findConnection(termId);
    if (termId !== undefined && (!connection || (key !== undefined && connection.connectionKey !== key))) {
      throw new TransferError(
        isClosing(termId) ? 'SFTP_TRANSFER_DISCONNECTED' : 'SFTP_TRANSFER_SOURCE_MISMATCH',
      );
    }
    const hostId = key && savedHostOf(key);
    const source = connection ? this.find(connection) : hostId && this.history().findSource(hostId);
    return source ? this.view(source) : null;
  }

  async list(): Promise<TransferSourceList> {
    this.verify();
    return this.history().listSources((sourceId) => this.connectedTermIds(sourceId));
  }

  /**
   * Packs the list little by little, since there may be thousands of tasks. The page knows by each task's version which
   * of them have changed meanwhile.
   */
  async listTasks(query: unknown): Promise<TransferTaskList<PackedList<TransferTaskDto>>> {
    this.verify();
    const history = this.history();
    const { tasks, ...list } = history.list(transferText(transferRecord(query).sourceId, 36));
    const pieces: PackedList<TransferTaskDto>['pieces'] = [];
    for (let at = 0; at < tasks.length; at += PACKED_AT_ONCE) {
      pieces.push(...piecesOf(tasks.slice(at, at + PACKED_AT_ONCE).map((task) => history.view(task))));
      await nextTurn();
    }
    return { ...list, tasks: new PackedList(pieces) };
  }

  private link(connection: TransferConnection, create: boolean): TransferSource | undefined {
    if (!connection.isOpen) throw new TransferError('SFTP_TRANSFER_DISCONNECTED');
    const { connectionKey, place } = connection;
    const fingerprint = fingerprintOf(place);
    const key = savedHostOf(connectionKey);
    const saved = key === undefined ? undefined : findSaved(transferText(key, 256));
    // A connection over FTP may belong to nothing that is saved, or to something that was changed since.
    const serverId = key === undefined || (isSavedFtp(key) && saved?.place !== place) ? null : key;
    if (serverId !== null && saved?.place !== place) {
      this.unlink(connection);
      throw new TransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
    }

    const history = this.history();
    const known =
      this.links.get(connection) ?? (serverId === null ? this.sharedSource(connection) : undefined);
    let source = known === undefined ? undefined : history.source(known);
    if (!source && serverId !== null) source = history.findSource(serverId, fingerprint);
    if (!source && create) {
      const kind = serverId === null ? 'adhoc' : 'server';
      const label = toLabel(saved?.label ?? readPlace(place).host);
      source = history.createSource({ serverId, kind, label, fingerprint });
    }
    if (source && this.links.get(connection) !== source.sourceId) {
      this.keepLink(connection, source.sourceId);
      this.refresh(source.sourceId);
    }
    return source;
  }

  /** The source of another session that the page has opened under the same key to the same server. */
  private sharedSource({ connectionKey, place }: TransferConnection): string | undefined {
    for (const [other, sourceId] of this.links) {
      if (other.connectionKey === connectionKey && other.place === place) return sourceId;
    }
    return undefined;
  }

  private keepLink(connection: TransferConnection, sourceId: string): void {
    const isNew = !this.links.has(connection);
    this.links.set(connection, sourceId);
    if (isNew) connection.ended.addEventListener('abort', () => this.unlink(connection));
  }

  private unlink(connection: TransferConnection): void {
    const sourceId = this.links.get(connection);
    if (sourceId === undefined) return;
    this.links.delete(connection);
    this.refresh(sourceId);
  }

  /** Tells the page anew what can be done about the tasks, which changes with the open connections. */
  private refresh(sourceId: string): void {
    this.history()
      .refresh(sourceId)
      .catch((error) => {
        if (!isToldByHistory(error)) console.error('SFTP transfer capability refresh failed.');
      });
  }
}

/**
 * The session belongs to another server, or has gone. That is no failure while others are being looked at.
 */
function isNoMatch(error: unknown): boolean {
  return ['SFTP_TRANSFER_SOURCE_MISMATCH', 'SFTP_TRANSFER_DISCONNECTED'].includes(transferErrorCode(error));
}

function parseQuery(query: unknown): { termId?: string; connectionKey?: string; serverId?: string } {
  const record = transferRecord(query);
  const read = (name: string) => (record[name] === undefined ? undefined : transferText(record[name], 256));
  const termId = read('termId');
  const connectionKey = read('connectionKey');
  const serverId = read('serverId');
  if (termId === undefined && connectionKey === undefined && serverId === undefined) {
    throw new TransferError('SFTP_TRANSFER_INVALID');
  }
  if (connectionKey !== undefined && serverId !== undefined && connectionKey !== SAVED_HOST + serverId) {
    throw new TransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
  }
  return { termId, connectionKey, serverId };
}

/**
 * A stored source knows its server by this text. For a server without a proxy it is the one that earlier versions have
 * stored.
 */
function fingerprintOf(place: string): string {
  const { host, port, user, way, protocol } = readPlace(place);
  return sha256(way || protocol === 'ftp' ? place : JSON.stringify([host, port, user]));
}

/** A source's label from a host's name, which may have line breaks and any length; the label fits into a line. */
function toLabel(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it takes out
  const line = name.replace(/[\0-\x1f\x7f]+/g, ' ').trim();
  return line.slice(0, MAX_LABEL_LENGTH).toWellFormed() || 'SSH';
}
