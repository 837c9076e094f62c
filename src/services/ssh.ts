import { sshSessions, testLogin } from '../class/ssh/sessions';
import { say } from '../common/say';
import type { HostAccess } from '../types/saved_host';
import type { ServiceResult } from '../types/service_result';
import type { ShellActivity } from '../types/shell_activity';
import { answer, ServiceBase } from './base';

/** Terminal sessions on servers. Their events arrive on `ssh_callbacks`. */
export class Ssh extends ServiceBase {
  /**
   * Opens a session, and answers with its id while the handshake is still running. Events may come before the
   * answer.
   */
  static connection(params: HostAccess): Promise<ServiceResult<string>> {
    return answer(async () => (await sshSessions().open(params)).id);
  }

  static connectionById(hostId: string): Promise<ServiceResult<string>> {
    return answer(async () => (await sshSessions().openSaved(hostId)).id);
  }

  /** Logs in once, to check the fields. */
  static test(params: HostAccess): Promise<ServiceResult<string>> {
    return answer(() => testLogin(params));
  }

  /** Sends typed text to the shell. Until the shell is open, it is dropped. */
  static input(termId: string, cmd: string): ServiceResult {
    const session = sshSessions().get(termId);
    if (!session) return Ssh.err(say('NOT_CONNECTED'));
    session.write(cmd);
    return Ssh.ok();
  }

  /** Shows a terminal again that an earlier page had open. Its last output and its state arrive as events. */
  static resume(termId: string): ServiceResult {
    return sshSessions().show(termId) ? Ssh.ok() : Ssh.err(say('NOT_CONNECTED'));
  }

  /** Null if the server doesn't tell. */
  static activity(termId: string): Promise<ServiceResult<ShellActivity | null>> {
    return answer(async () => {
      const session = sshSessions().get(termId);
      return session ? session.findActivity() : { isIdle: false, programs: [], takesLinesAsText: false };
    });
  }

  /** Reports that output has been drawn. Without this a session is paused after the first mebibyte. */
  static acknowledgeOutput(termId: string, characters: number): ServiceResult {
    sshSessions().get(termId)?.acknowledgeOutput(characters);
    return Ssh.ok();
  }

  /** Sets the terminal's size in character cells and in pixels. */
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
