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

/** The interactive terminal sessions. */
export const sshSessions = lazy(() => {
  const sessions = new SessionList(TerminalSession, TERMINAL);
  // No page is left that could show them.
  onLocalIpcInvalidated(() => sessions.closeAll());
  onQuit('SSH sessions', () => sessions.closeAll());
  return sessions;
});

/** One login, to see whether it works. */
export async function testLogin(fields: HostAccess): Promise<string> {
  requireAddress(fields);
  const options = await prepareConnection(fields, { ...PERSON, keepsAlive: false });
  try {
    (await logIn(options)).close();
    return say('SSH_TEST_PASSED');
  } catch (error) {
    throw new Refusal(say('SSH_TEST_FAILED', { reason: reasonOf(error) }));
  }
}
