import { Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import type { HostAccess } from '../../types/saved_host';
import { onLocalIpcInvalidated } from '../page_document/caller';
import { logIn } from './connection';
import { PERSON, prepareConnection, requireAddress, TERMINAL } from './prepare';
import { SessionList } from './session_list';
import { TerminalSession } from './terminal_session';

/**
 * The terminals belong to the program: a page that goes leaves them running, and the next one shows them
 * again.
 */
class TerminalSessions extends SessionList<TerminalSession> {
  /** All terminals, with those that have ended by themselves and whose last output is still to be read. */
  private readonly terminals = new Map<string, TerminalSession>();

  constructor() {
    super(TerminalSession, TERMINAL);
  }

  override async open(fields: HostAccess): Promise<TerminalSession> {
    const session = await super.open(fields);
    this.terminals.set(session.id, session);
    return session;
  }

  close(id: string): void {
    this.terminals.get(id)?.disconnect();
    this.terminals.delete(id);
  }

  /** False when there is no such terminal any more. */
  show(id: string): boolean {
    this.terminals.get(id)?.show();
    return this.terminals.has(id);
  }

  /** The page has gone. Sessions that have no shell yet are closed, since nobody has typed in them. */
  leaveAll(): void {
    this.cancelPreparing();
    for (const [id, session] of this.terminals) {
      if (session.isConnecting) this.close(id);
      else session.leave();
    }
  }
}

/** The interactive terminal sessions. */
export const sshSessions = lazy(() => {
  const sessions = new TerminalSessions();
  onLocalIpcInvalidated(() => sessions.leaveAll());
  onQuit('SSH sessions', () => sessions.closeAll());
  return sessions;
});

/** Logs in once and closes the connection, to see whether the login works. */
export async function testLogin(fields: HostAccess): Promise<string> {
  requireAddress(fields);
  const options = await prepareConnection(fields, { ...PERSON, keepsAlive: false, asksFor: 'test' });
  try {
    (await logIn(options)).close();
    return say('SSH_TEST_PASSED');
  } catch (error) {
    throw new Refusal(say('SSH_TEST_FAILED', { reason: reasonOf(error) }));
  }
}
