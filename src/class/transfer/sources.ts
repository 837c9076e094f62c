import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { Terminal } from '../../entity/terminal';
import { HostSystem } from '../../types/saved_host';
import { findRow } from '../database/rows';
import { sha256 } from '../digest';
import { readPlace } from '../place';
import type { SftpSession } from '../sftp/session';
import { sftpSessions } from '../sftp/sessions';
import { placeOfHost } from '../ssh/prepare';
import { isToldByHistory, SftpTransferError, transferErrorCode } from './errors';
import type { SftpTransferHistory } from './history';
import { requireLiveSession } from './live_session';
import { transferRecord, transferText } from './requests';
import { MAX_LABEL_LENGTH } from './state';
import type { TransferSource, TransferSourceList, TransferSourceView, TransferTaskList } from './types';

/** Of a saved host's connection; its id follows. */
const SAVED_HOST = 'terminal:';

/**
 * Which open session belongs to which source. A saved host that has been pointed elsewhere since is another
 * server, so its session loses the source.
 */
export class TransferSources {
  private readonly links = new Map<SftpSession, string>();

  constructor(private readonly history: () => SftpTransferHistory) {}

  /** Those that open sessions belong to. */
  linked(): Iterable<string> {
    return this.links.values();
  }

  connectedTermIds(sourceId: string): string[] {
    const sessions = sftpSessions().all();
    return sessions.filter((session) => this.links.get(session) === sourceId).map(({ id }) => id);
  }

  view({ fingerprint: _, ...source }: TransferSource): TransferSourceView {
    return { ...source, connectedTermIds: this.connectedTermIds(source.sourceId) };
  }

  /** Undefined while the server has no history: looking at a connection makes none. */
  find(session: SftpSession): TransferSource | undefined {
    return this.link(session, false);
  }

  /** The first transfer of a server makes its source. */
  ensure(session: SftpSession): TransferSource {
    const source = this.link(session, true);
    if (!source) throw new SftpTransferError('SFTP_TRANSFER_DISCONNECTED');
    return source;
  }

  /** An open session with a task's own server: the one that is named, or any. */
  requireSession(sourceId: string, termId?: unknown): SftpSession {
    if (termId === undefined || termId === null) {
      const session = this.sessionOf(sourceId);
      if (!session) throw new SftpTransferError('SFTP_TRANSFER_DISCONNECTED');
      return session;
    }
    const session = requireLiveSession(termId);
    if (this.find(session)?.sourceId !== sourceId)
      throw new SftpTransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
    return session;
  }

  sessionOf(sourceId: string): SftpSession | undefined {
    return sftpSessions()
      .all()
      .find((session) => {
        try {
          return this.find(session)?.sourceId === sourceId;
        } catch (error) {
          if (isNoMatch(error)) return false;
          throw error;
        }
      });
  }

  /** Connects once more by the saved host, if that still leads to the same server. */
  async openFor(sourceId: string): Promise<SftpSession> {
    const { serverId, fingerprint } = this.history().source(sourceId);
    if (serverId === null) throw new SftpTransferError('SFTP_TRANSFER_DISCONNECTED');
    const saved = findSaved(serverId);
    if (!saved || fingerprintOf(saved.place) !== fingerprint) {
      throw new SftpTransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
    }
    const session = await sftpSessions().openSaved(serverId);
    await session.reachable.catch(() => {
      throw new SftpTransferError('SFTP_TRANSFER_DISCONNECTED');
    });
    return this.requireSession(sourceId, session.id);
  }

  /** Takes a host that was deleted or changed out of the connected ones. */
  verify(): void {
    for (const session of sftpSessions().all()) {
      try {
        this.find(session);
      } catch (error) {
        if (!isNoMatch(error)) throw error;
      }
    }
  }

  /** Null while the server has no history. Connects to nobody, and takes no address from the page. */
  async resolve(query: unknown): Promise<TransferSourceView | null> {
    const { termId, connectionKey, serverId } = parseQuery(query);
    const key = connectionKey ?? (serverId === undefined ? undefined : SAVED_HOST + serverId);
    const sessions = sftpSessions();
    const session =
      termId === undefined
        ? sessions.all().find((candidate) => candidate.connectionKey === key)
        : sessions.get(termId);
    if (termId !== undefined && (!session || (key !== undefined && session.connectionKey !== key))) {
      throw new SftpTransferError(
        sessions.isClosing(termId) ? 'SFTP_TRANSFER_DISCONNECTED' : 'SFTP_TRANSFER_SOURCE_MISMATCH',
      );
    }
    const hostId = key && savedHostOf(key);
    const source = session ? this.find(session) : hostId && this.history().findSource(hostId);
    return source ? this.view(source) : null;
  }

  async list(): Promise<TransferSourceList> {
    this.verify();
    return this.history().listSources((sourceId) => this.connectedTermIds(sourceId));
  }

  async listTasks(query: unknown): Promise<TransferTaskList> {
    this.verify();
    return this.history().list(transferText(transferRecord(query).sourceId, 36));
  }

  private link(session: SftpSession, create: boolean): TransferSource | undefined {
    if (!session.files) throw new SftpTransferError('SFTP_TRANSFER_DISCONNECTED');
    const { connectionKey, place } = session;
    const fingerprint = fingerprintOf(place);
    const serverId = savedHostOf(connectionKey) ?? null;
    const saved = serverId === null ? undefined : findSaved(transferText(serverId, 256));
    if (serverId !== null && saved?.place !== place) {
      this.unlink(session);
      throw new SftpTransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
    }

    const history = this.history();
    const known = this.links.get(session) ?? (serverId === null ? this.sharedSource(session) : undefined);
    let source = known === undefined ? undefined : history.source(known);
    if (!source && serverId !== null) source = history.findSource(serverId, fingerprint);
    if (!source && create) {
      const kind = serverId === null ? 'adhoc' : 'server';
      const label = toLabel(saved?.label ?? readPlace(place).host);
      source = history.createSource({ serverId, kind, label, fingerprint });
    }
    if (source && this.links.get(session) !== source.sourceId) {
      this.keepLink(session, source.sourceId);
      this.refresh(source.sourceId);
    }
    return source;
  }

  /** Of another session that the page has opened under the same key to the same server. */
  private sharedSource({ connectionKey, place }: SftpSession): string | undefined {
    for (const [other, sourceId] of this.links) {
      if (other.connectionKey === connectionKey && other.place === place) return sourceId;
    }
    return undefined;
  }

  private keepLink(session: SftpSession, sourceId: string): void {
    const isNew = !this.links.has(session);
    this.links.set(session, sourceId);
    if (isNew) session.ended.addEventListener('abort', () => this.unlink(session));
  }

  private unlink(session: SftpSession): void {
    const sourceId = this.links.get(session);
    if (sourceId === undefined) return;
    this.links.delete(session);
    this.refresh(sourceId);
  }

  /** What can be done about the tasks has changed with the connections. */
  private refresh(sourceId: string): void {
    this.history()
      .refresh(sourceId)
      .catch((error) => {
        if (!isToldByHistory(error)) console.error('SFTP transfer capability refresh failed.');
      });
  }
}

/** The session belongs to another server, or is gone; another one may fit. */
export function isNoMatch(error: unknown): boolean {
  return ['SFTP_TRANSFER_SOURCE_MISMATCH', 'SFTP_TRANSFER_DISCONNECTED'].includes(transferErrorCode(error));
}

function parseQuery(query: unknown): { termId?: string; connectionKey?: string; serverId?: string } {
  const record = transferRecord(query);
  const read = (name: string) => (record[name] === undefined ? undefined : transferText(record[name], 256));
  const termId = read('termId');
  const connectionKey = read('connectionKey');
  const serverId = read('serverId');
  if (termId === undefined && connectionKey === undefined && serverId === undefined) {
    throw new SftpTransferError('SFTP_TRANSFER_INVALID');
  }
  if (connectionKey !== undefined && serverId !== undefined && connectionKey !== SAVED_HOST + serverId) {
    throw new SftpTransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
  }
  return { termId, connectionKey, serverId };
}

const savedHostOf = (connectionKey: string) =>
  connectionKey.startsWith(SAVED_HOST) ? connectionKey.slice(SAVED_HOST.length) : undefined;

/** By it a stored source knows its server. For the direct way it is what earlier versions have stored. */
function fingerprintOf(place: string): string {
  const { host, port, user, way } = readPlace(place);
  return sha256(way ? place : JSON.stringify([host, port, user]));
}

/** Undefined when the host leads nowhere any more. */
function findSaved(hostId: string): { label: string; place: string } | undefined {
  const host = findRow(requireHandle('dataSource'), Terminal, hostId);
  if (host?.osType !== HostSystem.linux) return undefined;
  try {
    return { label: host.name || host.host, place: placeOfHost(host) };
  } catch (error) {
    if (error instanceof Refusal) return undefined;
    throw error;
  }
}

/** Names are free in the list of hosts; here one must fit into a line. */
function toLabel(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it takes out
  const line = name.replace(/[\0-\x1f\x7f]+/g, ' ').trim();
  return line.slice(0, MAX_LABEL_LENGTH).toWellFormed() || 'SSH';
}
