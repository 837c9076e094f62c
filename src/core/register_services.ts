import { ServiceBase, type ServiceClass } from '../services/base';
import { serviceFiles } from '../services/list.generated';
import type { Shell } from '../shell/types';
import { getLocalIpcContext } from './local_ipc_context';

type Operation = (...args: unknown[]) => unknown;

/** Every service class, file by file; a file that cannot be loaded is left out. */
async function findServiceClasses(): Promise<ServiceClass[]> {
  const found: ServiceClass[] = [];
  for (const [name, load] of serviceFiles) {
    try {
      found.push(...Object.values(await load()).filter(isServiceClass));
    } catch (error) {
      console.error(`导入文件失败 ${name}: ${error instanceof Error ? error.message : error}`);
    }
  }
  return found;
}

let classes: Promise<ServiceClass[]> | undefined;

export function getServiceClasses(): Promise<ServiceClass[]> {
  classes ??= findServiceClasses();
  return classes;
}

export async function registerServices(shell: Shell): Promise<void> {
  for (const service of await getServiceClasses()) {
    if (service.exposeIpc === false) continue;
    for (const name of publicOperations(service)) {
      const channel = `${service.name}:${name}`;
      const operation = Reflect.get(service, name) as Operation;
      shell.handle(channel, (event, ...args) => {
        if (service.requiresIpcContext !== true) return operation.apply(service, args);
        const context = getLocalIpcContext(event);
        if (!context) return ServiceBase.err('Local caller is not authorized.', 'LOCAL_CALLER_FORBIDDEN');
        return operation.apply(service, [context, ...args]);
      });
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
