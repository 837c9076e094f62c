import { Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { say } from '../../common/say';
import type { HostAccess } from '../../types/saved_host';
import { onLocalIpcInvalidated } from '../page_document/caller';
import type { OnServer } from '../server/open_server';
import type { SessionEnd } from '../session_work';
import { PERSON } from '../ssh/prepare';
import { SessionList } from '../ssh/session_list';
import { isConnectionKey } from './clipboard_payload';
import { SftpSession } from './session';

/** The sessions for remote files, by the ids under which the page knows them. */
class SftpSessions {
  private readonly list = new SessionList<SftpSession, [connectionKey?: string]>(SftpSession, {
    ...PERSON,
    asksFor: 'files',
  });

  /** Gives the session as soon as its handshake has begun. The outcome arrives as events. */
  async open(fields: HostAccess, connectionKey?: string): Promise<SftpSession> {
    if (connectionKey !== undefined && !isConnectionKey(connectionKey)) {
      throw new Refusal(say('SESSION_ID_INVALID'));
    }
    return this.list.open(fields, connectionKey);
  }

  openSaved(hostId: string): Promise<SftpSession> {
    return this.list.openSaved(hostId, `terminal:${hostId}`);
  }

  /**
   * Gives a session only while its files can be reached. A session that is opened anew is another one, with
   * another id.
   */
  get(id: string): SftpSession | undefined {
    const session = this.list.get(id);
    return session?.files && session;
  }

  /** The session's work is being ended, and then the session will be gone. */
  isClosing(id: string): boolean {
    return this.list.get(id)?.isClosing ?? false;
  }

  /** The sessions whose files can be reached, in the order in which they were opened. */
  all(): SftpSession[] {
    return [...this.list.all()].filter(({ files }) => files);
  }

  /** Closes a session, also one that is still connecting. Completes once it is closed. */
  async close(id: string, why: SessionEnd = 'closed'): Promise<void> {
    await this.list.get(id)?.close(why);
  }

  /** The page that opened the sessions has gone. */
  abandonAll(): void {
    this.list.cancelPreparing();
    for (const session of this.list.all()) session.abandon();
  }

  async quit(): Promise<void> {
    this.list.cancelPreparing();
    await Promise.all([...this.list.all()].map((session) => session.close('quit')));
  }
}

export const sftpSessions = lazy(() => {
  const sessions = new SftpSessions();
  onLocalIpcInvalidated(() => sessions.abandonAll());
  onQuit('SFTP sessions', () => sessions.quit());
  return sessions;
});

/**
 * Does something in a session whose files can be reached. Should the page go away meanwhile, it is done to
 * its end all the same, so that nothing is left half written.
 */
export function inSession(termId: string): OnServer {
  return async (work) => {
    const session = sftpSessions().get(termId);
    if (!session?.files) throw new Refusal(say('NOT_CONNECTED'));
    const done = session.startWork();
    try {
      return await work(session.files, session);
    } finally {
      done();
    }
  };
}

/**
 * Like `inSession`, for work that only reads: it is done once more where the session has gone over to another
 * line in its middle.
 */
export function readingIn(termId: string): OnServer {
  const client = () => sftpSessions().get(termId)?.client;
  return async (work) => {
    const before = client();
    try {
      return await inSession(termId)(work);
    } catch (error) {
      const now = client();
      if (!now || now === before) throw error;
      return inSession(termId)(work);
    }
  };
}
