import { localTerminalProfiles } from '../class/local_terminal/profiles/profiles';
import { localTerminalSessions } from '../class/local_terminal/sessions';
import { requireHandle } from '../common/common';
import { say } from '../common/say';
import { localErrorLog } from '../local/error_log';
import { LocalError, localProfileErrorCode } from '../local/local_error';
import type { LocalIpcContext } from '../types/local_ipc_context';
import type {
  LocalTerminalDisconnectParams,
  LocalTerminalProfileParams,
  LocalTerminalStartParams,
} from '../types/local_terminal';
import { answerLocal, type Surplus } from './answer_local';
import { ServiceBase } from './base';

/** The shells of this machine, and their terminals. */
export class LocalTerminal extends ServiceBase {
  static override readonly requiresIpcContext = true;

  static _selectingPath = false;

  static listProfiles(context: LocalIpcContext, ...surplus: Surplus) {
    return run(context, surplus, '读取终端配置', (signal) => localTerminalProfiles().list(signal));
  }

  static detectProfiles(context: LocalIpcContext, ...surplus: Surplus) {
    return run(context, surplus, '检测 Shell', (signal) => localTerminalProfiles().list(signal, true));
  }

  static createProfile(context: LocalIpcContext, params: LocalTerminalProfileParams, ...surplus: Surplus) {
    return run(context, surplus, '创建终端配置', (signal) => localTerminalProfiles().create(params, signal));
  }

  static updateProfile(
    context: LocalIpcContext,
    id: string,
    params: LocalTerminalProfileParams,
    ...surplus: Surplus
  ) {
    return run(context, surplus, '更新终端配置', (signal) =>
      localTerminalProfiles().update(id, params, signal),
    );
  }

  static deleteProfile(context: LocalIpcContext, id: string, ...surplus: Surplus) {
    return run(context, surplus, '删除终端配置', (signal) => localTerminalProfiles().remove(id, signal));
  }

  static setDefaultProfile(context: LocalIpcContext, id: string, ...surplus: Surplus) {
    return run(context, surplus, '设置默认 Shell', (signal) =>
      localTerminalProfiles().setDefault(id, signal),
    );
  }

  /** Null if the person has chosen nothing. */
  static selectProfilePath(context: LocalIpcContext, kind: 'executable' | 'directory', ...surplus: Surplus) {
    return run(context, surplus, '选择终端路径', () => selectPath(kind));
  }

  /**
   * Starts a terminal, and answers as soon as the start is accepted. Everything else arrives as events, which
   * may come before the answer.
   */
  static start(context: LocalIpcContext, params: LocalTerminalStartParams, ...surplus: Surplus) {
    return run(context, surplus, '启动终端', () => localTerminalSessions().start(context, params));
  }

  static startFromDirectory(context: LocalIpcContext, params: LocalTerminalStartParams, ...surplus: Surplus) {
    return run(context, surplus, '从目录启动终端', () =>
      localTerminalSessions().start(context, params, true),
    );
  }

  static changeDirectory(
    context: LocalIpcContext,
    params: { sessionId: string; path: string },
    ...surplus: Surplus
  ) {
    return run(context, surplus, '切换终端目录', () =>
      localTerminalSessions().changeDirectory(context, params),
    );
  }

  static listSessions(context: LocalIpcContext, ...surplus: Surplus) {
    return run(context, surplus, '读取终端会话', () => localTerminalSessions().listSessions(context));
  }

  /** Shows a terminal again that an earlier page had open. */
  static resume(context: LocalIpcContext, sessionId: string, ...surplus: Surplus) {
    return run(context, surplus, '接回终端', () => localTerminalSessions().resume(context, sessionId));
  }

  static getSessionContext(context: LocalIpcContext, sessionId: string, ...surplus: Surplus) {
    return run(context, surplus, '读取会话状态', () =>
      localTerminalSessions().getSessionContext(context, sessionId),
    );
  }

  /** Whether a program is running in the terminal, which would end with it. */
  static isBusy(context: LocalIpcContext, sessionId: string, ...surplus: Surplus) {
    return run(context, surplus, '读取终端状态', () => localTerminalSessions().isBusy(context, sessionId));
  }

  static takesLinesAsText(context: LocalIpcContext, sessionId: string, ...surplus: Surplus) {
    return run(context, surplus, '读取终端状态', () =>
      localTerminalSessions().takesLinesAsText(context, sessionId),
    );
  }

  /** The names of the programs that would end with the terminal, where the system tells them. */
  static findPrograms(context: LocalIpcContext, sessionId: string, ...surplus: Surplus) {
    return run(context, surplus, '读取终端状态', () =>
      localTerminalSessions().findPrograms(context, sessionId),
    );
  }

  static input(context: LocalIpcContext, params: { sessionId: string; data: string }, ...surplus: Surplus) {
    return run(context, surplus, '写入终端', () => localTerminalSessions().input(context, params));
  }

  static resize(
    context: LocalIpcContext,
    params: { sessionId: string; rows: number; cols: number },
    ...surplus: Surplus
  ) {
    return run(context, surplus, '调整终端尺寸', () => localTerminalSessions().resize(context, params));
  }

  /** Closes a terminal, and answers once its end is confirmed. */
  static disconnect(context: LocalIpcContext, params: LocalTerminalDisconnectParams, ...surplus: Surplus) {
    return run(context, surplus, '关闭终端', () => localTerminalSessions().disconnect(context, params));
  }

  static acknowledgeOutput(
    context: LocalIpcContext,
    params: { sessionId: string; sequence: number },
    ...surplus: Surplus
  ) {
    return run(context, surplus, '确认终端输出', () =>
      localTerminalSessions().acknowledgeOutput(context, params),
    );
  }
}

const FAILED = '本机终端操作未完成';

function run<T>(
  context: LocalIpcContext,
  surplus: Surplus,
  operation: string,
  work: (signal: AbortSignal) => T | Promise<T>,
) {
  const failures = {
    failed: FAILED,
    gone: '本机终端调用者已失效',
    codeOf: localProfileErrorCode,
    log: (error: unknown, code: string) => localErrorLog.write({ operation, code, summary: FAILED, error }),
  };
  return answerLocal(context, surplus, failures, work);
}

/** Only one such dialog can be open in the whole program. */
async function selectPath(kind: unknown): Promise<string | null> {
  if ((kind !== 'executable' && kind !== 'directory') || LocalTerminal._selectingPath)
    throw new LocalError('LOCAL_REQUEST_INVALID');
  LocalTerminal._selectingPath = true;
  try {
    const folders = kind === 'directory';
    const programs = !folders && process.platform === 'win32';
    const filters = programs ? [{ name: say('PROGRAMS'), extensions: ['exe'] }] : [];
    const title = say(folders ? 'CHOOSE_FOLDER' : 'CHOOSE_PROGRAM');
    const [path] = await requireHandle('shell').chooseFiles({ title, folders, filters });
    return path ?? null;
  } finally {
    LocalTerminal._selectingPath = false;
  }
}
