import type { LocalTransferTasks } from '../class/local_transfer/tasks';
import { localTransferClipboard, localTransferTasks } from '../class/local_transfer/transfers';
import { localTransferErrorCode } from '../local/transfer_error';
import type { LocalIpcContext } from '../types/local_ipc_context';
import type {
  LocalTransferAction,
  LocalTransferPaste,
  LocalTransferPreferences,
} from '../types/local_transfer';
import { answerLocal, type Surplus } from './answer_local';
import { ServiceBase } from './base';

/** Copies and moves between folders of this machine. They can only be started by a paste. */
export class LocalTransfer extends ServiceBase {
  static override readonly requiresIpcContext = true;

  static writeClipboard(
    context: LocalIpcContext,
    params: { operation: 'copy' | 'move'; paths: string[] },
    ...surplus: Surplus
  ) {
    return run(context, surplus, (_, caller) => localTransferClipboard().write(params, caller));
  }

  /** Null if this page hasn't copied or cut any files. */
  static readClipboard(context: LocalIpcContext, ...surplus: Surplus) {
    return run(context, surplus, (_, caller) => localTransferClipboard().read(caller));
  }

  static pasteClipboard(context: LocalIpcContext, params: LocalTransferPaste, ...surplus: Surplus) {
    return run(context, surplus, (_, caller) => localTransferClipboard().paste(params, caller));
  }

  /** Lists the tasks. From then on the page is told of every change. */
  static list(context: LocalIpcContext, ...surplus: Surplus) {
    return run(context, surplus, (tasks, caller) => tasks.list(caller));
  }

  static get(context: LocalIpcContext, action: LocalTransferAction, ...surplus: Surplus) {
    return run(context, surplus, (tasks) => tasks.get(action));
  }

  static getPreferences(context: LocalIpcContext, ...surplus: Surplus) {
    return run(context, surplus, (tasks) => tasks.getPreferences());
  }

  static updatePreferences(
    context: LocalIpcContext,
    preferences: LocalTransferPreferences,
    ...surplus: Surplus
  ) {
    return run(context, surplus, (tasks) => tasks.updatePreferences(preferences));
  }

  static pause(context: LocalIpcContext, action: LocalTransferAction, ...surplus: Surplus) {
    return run(context, surplus, (tasks) => tasks.pause(action));
  }

  static resume(context: LocalIpcContext, action: LocalTransferAction, ...surplus: Surplus) {
    return run(context, surplus, (tasks) => tasks.resume(action));
  }

  static cancel(context: LocalIpcContext, action: LocalTransferAction, ...surplus: Surplus) {
    return run(context, surplus, (tasks) => tasks.cancel(action));
  }

  static retry(context: LocalIpcContext, action: LocalTransferAction, ...surplus: Surplus) {
    return run(context, surplus, (tasks) => tasks.retry(action));
  }

  static probe(context: LocalIpcContext, action: LocalTransferAction, ...surplus: Surplus) {
    return run(context, surplus, (tasks) => tasks.probe(action));
  }

  static stopTracking(context: LocalIpcContext, action: LocalTransferAction, ...surplus: Surplus) {
    return run(context, surplus, (tasks) => tasks.stopTracking(action));
  }

  static clear(context: LocalIpcContext, action: LocalTransferAction, ...surplus: Surplus) {
    return run(context, surplus, (tasks) => tasks.clear(action));
  }

  static resolveConflict(
    context: LocalIpcContext,
    answer: LocalTransferAction & { conflictId: string; decision: 'overwrite' | 'skip' | 'keep-both' },
    ...surplus: Surplus
  ) {
    return run(context, surplus, (tasks) => tasks.resolveConflict(answer));
  }

  static reveal(
    context: LocalIpcContext,
    params: LocalTransferAction & { side: 'source' | 'target' },
    ...surplus: Surplus
  ) {
    return run(context, surplus, (tasks) => tasks.reveal(params));
  }
}

const FAILURES = {
  failed: '本机任务操作未完成',
  gone: '本机任务调用者已失效',
  codeOf: localTransferErrorCode,
  log(error: unknown, code: string) {
    if (code === 'LOCAL_INTERNAL_ERROR') console.error(error);
  },
};

function run<T>(
  context: LocalIpcContext,
  surplus: Surplus,
  work: (tasks: LocalTransferTasks, caller: AbortSignal) => T | Promise<T>,
) {
  return answerLocal(context, surplus, FAILURES, async (caller) =>
    work(await localTransferTasks(caller), caller),
  );
}
