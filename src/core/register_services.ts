import { isUnlockedFor } from '../class/lock_screen/documents';
import { messageOf } from '../common/errors';
import { say } from '../common/say';
import { ServiceBase, type ServiceClass } from '../services/base';
import { serviceFiles } from '../services/list.generated';
import type { Shell } from '../shell/types';
import { getLocalIpcContext } from './local_ipc_context';

type Operation = (...args: unknown[]) => unknown;

/** What the lock screen needs, and the window around it with its question before it closes. */
const LOCK_SCREEN_CALLS =
  /^(?:App:.+|Account:(?:login|goOnWithoutPassword)|Settings:(?:get|setCloseAction|setExitTips))$/;

let classes: ServiceClass[] = [];

/** Every service class, file by file; a file that cannot be loaded is left out. */
export async function loadServices(): Promise<void> {
  const found: ServiceClass[] = [];
  for (const [name, load] of serviceFiles) {
    try {
      found.push(...Object.values(await load()).filter(isServiceClass));
    } catch (error) {
      console.error(`导入文件失败 ${name}: ${messageOf(error)}`);
    }
  }
  classes = found;
}

/** Gives each public operation its channel. */
export function registerServices(shell: Shell): void {
  for (const service of classes) {
    if (service.exposeIpc === false) continue;
    for (const name of publicOperations(service)) {
      const channel = `${service.name}:${name}`;
      const operation = Reflect.get(service, name) as Operation;
      const worksLocked = LOCK_SCREEN_CALLS.test(channel);
      shell.handle(channel, (event, ...args) => {
        const context = getLocalIpcContext(event);
        if (!worksLocked && !isUnlockedFor(context)) return ServiceBase.err(say('APP_LOCKED'), 'APP_LOCKED');
        if (service.requiresIpcContext !== true) return operation.apply(service, args);
        if (!context) return ServiceBase.err('Local caller is not authorized.', 'LOCAL_CALLER_FORBIDDEN');
        return operation.apply(service, [context, ...args]);
      });
      console.log(`handle register ${channel}`);
    }
  }
}

function isServiceClass(value: unknown): value is ServiceClass {
  return typeof value === 'function' && value.prototype instanceof ServiceBase;
}

/** Own static functions without a leading underscore; what is inherited is never exposed. */
function publicOperations(service: ServiceClass): string[] {
  return Object.getOwnPropertyNames(service).filter(
    (name) =>
      name !== 'constructor' && !name.startsWith('_') && typeof Reflect.get(service, name) === 'function',
  );
}
