import { messageOf } from '../../common/errors';
import type { HostAccess } from '../../types/saved_host';
import { logIn } from './connection';
import { PERSON, prepareConnection, requireAddress } from './prepare';
import { SessionList } from './session_list';
import { TerminalSession } from './terminal_session';

/** The interactive terminal sessions. */
export const sshSessions = new SessionList(TerminalSession);

/** One login, to see whether it works. */
export async function testLogin(fields: HostAccess): Promise<string> {
  requireAddress(fields);
  const options = await prepareConnection(fields, { ...PERSON, keepsAlive: false });
  try {
    (await logIn(options)).close();
    return '连接成功';
  } catch (error) {
    throw new Error(`连接失败: ${messageOf(error)}`);
  }
}
