import { sshSessions, testLogin } from '../class/ssh/sessions';
import { say } from '../common/say';
import type { HostAccess } from '../types/saved_host';
import type { ServiceResult } from '../types/service_result';
import type { ShellActivity } from '../types/shell_activity';
import { answer, ServiceBase } from './base';

/** Terminal sessions on remote hosts; what happens in them arrives on `ssh_callbacks`. */
export class Ssh extends ServiceBase {
  /** Answers with the session's id while the handshake is still running; events may come before it. */
  static connection(params: HostAccess): Promise<ServiceResult<string>> {
    return answer(async () => (await sshSessions().open(params)).id);
  }

  static connectionById(hostId: string): Promise<ServiceResult<string>> {
    return answer(async () => (await sshSessions().openSaved(hostId)).id);
  }

  /** Logs in once, to see whether the fields are right. */
  static test(params: HostAccess): Promise<ServiceResult<string>> {
    return answer(() => testLogin(params));
  }

  /** What is typed before the shell is open goes nowhere. */
  static input(termId: string, cmd: string): ServiceResult {
    const session = sshSessions().get(termId);
    if (!session) return Ssh.err(say('NOT_CONNECTED'));
    session.write(cmd);
    return Ssh.ok();
  }

  /** Takes over a terminal that an earlier page has left. What it has shown last, and how it stands, arrive as events. */
  static resume(termId: string): ServiceResult {
    return sshSessions().show(termId) ? Ssh.ok() : Ssh.err(say('NOT_CONNECTED'));
  }

  /** Null when the server doesn't tell. */
  static activity(termId: string): Promise<ServiceResult<ShellActivity | null>> {
    return answer(async () => {
      const session = sshSessions().get(termId);
      return session ? session.findActivity() : { isIdle: false, programs: [], takesLinesAsText: false };
    });
  }

  /** Without this for each piece of output, a session rests after the first mebibyte. */
  static acknowledgeOutput(termId: string, characters: number): ServiceResult {
    sshSessions().get(termId)?.acknowledgeOutput(characters);
    return Ssh.ok();
  }

  /** The terminal's size in character cells and in pixels. */
  static setWindow(termId: string, rows: number, cols: number, width: number, height: number): ServiceResult {
    const resized = sshSessions().get(termId)?.resize(rows, cols, width, height);
    return resized ? Ssh.ok() : Ssh.err(say('NOT_CONNECTED'));
  }

  static setWindows(rows: number, cols: number, width: number, height: number): ServiceResult {
    for (const session of sshSessions().all()) session.resize(rows, cols, width, height);
    return Ssh.ok();
  }

  static disconnect(termId: string): ServiceResult {
    sshSessions().close(termId);
    return Ssh.ok();
  }
}
