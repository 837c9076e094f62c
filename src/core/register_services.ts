import { setImmediate as nextTurn } from 'node:timers/promises';
import { isUnlockedFor } from '../class/lock_screen/documents';
import { messageOf } from '../common/errors';
import { lazy } from '../common/lazy';
import { say } from '../common/say';
import { ServiceBase, type ServiceClass } from '../services/base';
import { serviceFiles } from '../services/list.generated';
import type { Shell } from '../shell/types';
import { getLocalIpcContext } from './local_ipc_context';

type Operation = (...args: unknown[]) => unknown;

/**
 * The calls that are allowed while the program is locked: those of the lock screen, and of the window with
 * its question before it closes.
 */
const LOCK_SCREEN_CALLS =
  /^(?:App:.+|Account:(?:login|goOnWithoutPassword)|Settings:(?:get|setCloseAction|setExitTips))$/;

/**
 * Makes each public operation callable from the page. Its file is loaded at the first call, if it hasn't been
 * before.
 */
export function registerServices(shell: Shell): void {
  for (const { load, operations } of serviceFiles) {
    const file = lazy(load);
    for (const channel of operations) {
      const [className = '', name = ''] = channel.split(':');
      const worksLocked = LOCK_SCREEN_CALLS.test(channel);
      shell.handle(channel, async (event, ...args) => {
        const context = getLocalIpcContext(event);
        if (!worksLocked && !isUnlockedFor(context)) return ServiceBase.err(say('APP_LOCKED'), 'APP_LOCKED');
        const service: ServiceClass = Reflect.get(await file(), className);
        const operation: Operation = Reflect.get(service, name);
        if (service.requiresIpcContext !== true) return operation.apply(service, args);
        if (!context) return ServiceBase.err('Local caller is not authorized.', 'LOCAL_CALLER_FORBIDDEN');
        return operation.apply(service, [context, ...args]);
      });
      console.log(`handle register ${channel}`);
    }
  }
}

/** Loads the files of all services. If one can't be loaded, only its own calls fail. */
export async function loadServices(): Promise<void> {
  for (const { name, load } of serviceFiles) {
    // Waits a turn, so that the start of the window isn't held up.
    await nextTurn();
    try {
      await load();
    } catch (error) {
      console.error(`导入文件失败 ${name}: ${messageOf(error)}`);
    }
  }
}
