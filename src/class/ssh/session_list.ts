/*
 * Opens sessions of one kind and keeps each in a map by its id until it ends. A saved host is
 * first read and checked, then takes the same way as fields given directly: the options are
 * prepared, the session is created and its handshake begins. One abort controller covers all
 * preparations under way, so they can be cancelled together without touching sessions that have
 * begun.
 */
import { newId, requireHandle } from '../../common/common';
import { CodedError, MissingRecord, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import { Terminal } from '../../entity/terminal';
import { type HostAccess, HostSystem } from '../../types/saved_host';
import { findRow } from '../database/rows';
import { type Caller, HostMistake, PERSON, prepareConnection } from './prepare';
import { LockedKeyError } from './private_key';
import type { ServerSession } from './session';

/** All sessions of one kind, from the start of their handshake to their end. */
export class SessionList<Session extends ServerSession<{ end(): void }>, Details extends unknown[] = []> {
  private readonly sessions = new Map<string, Session>();
  /** Ends the sessions that are still being prepared. */
  private preparing = new AbortController();

  constructor(
    private readonly Kind: new (id: string, ...details: Details) => Session,
    private readonly caller: Caller = PERSON,
  ) {}

  /** Gives the session as soon as its handshake has begun; the rest arrives as events. */
  async open(fields: HostAccess, ...details: Details): Promise<Session> {
    // Taken before the wait, since `cancelPreparing` puts a new controller in place: read
    // afterwards, `this.preparing` would look as if nothing had been cancelled.
    const { signal } = this.preparing;
    const options = await prepareConnection(fields, this.caller, signal);
    if (signal.aborted) {
      // No session has taken over the transport yet, so it has to be closed here.
      options.transport?.destroy();
      throw new CodedError(say('CONNECTION_CANCELED'), 'SSH_CONNECTION_CANCELLED');
    }
    const session = new this.Kind(newId(), ...details);
    try {
      session.begin(options);
    } catch (error) {
      const message = say('SSH_TEST_FAILED', { reason: reasonOf(error) });
      // The class survives the new wording, so a caller can still tell a locked key from other
      // failures.
      throw error instanceof LockedKeyError ? new LockedKeyError(message) : new Refusal(message);
    }
    this.sessions.set(session.id, session);
    session.ended.addEventListener('abort', () => this.sessions.delete(session.id));
    return session;
  }

  async openSaved(hostId: string, ...details: Details): Promise<Session> {
    return this.open(requireSavedHost(hostId), ...details);
  }

  get(id: string): Session | undefined {
    return this.sessions.get(id);
  }

  all(): Iterable<Session> {
    return this.sessions.values();
  }

  /** Sessions that were asked for and have begun no handshake yet never begin it. */
  cancelPreparing(): void {
    this.preparing.abort();
    // An aborted controller stays aborted, so without a new one every later `open` would be
    // cancelled too.
    this.preparing = new AbortController();
  }

  closeAll(): void {
    this.cancelPreparing();
    // Each `disconnect` removes its session from the map during this loop, which a Map's iterator
    // allows.
    for (const session of this.sessions.values()) session.disconnect();
  }
}

function requireSavedHost(id: string): HostAccess {
  if (!id) throw new HostMistake(say('HOST_ID_MISSING'));
  const host = findRow(requireHandle('dataSource'), Terminal, id);
  if (!host) throw new MissingRecord(say('HOST_GONE'));
  if (host.osType !== HostSystem.linux) throw new HostMistake(say('HOST_NOT_SSH'));
  return host;
}
