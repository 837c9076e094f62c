/**
 * What the application itself asks of the domains: to let go of what a page document or the whole run
 * held, and the few steps of start-up that are theirs. Each is found by its name among the loaded
 * services, so that one that fails to load costs only itself.
 */
import type { LocalIpcContext } from '../types/local_ipc_context';
import type { ServiceResult } from '../types/service_result';
import { findServiceClass } from './register_services';

type Work = Promise<unknown>;

interface DomainServices {
  Ssh: { _disconnectAll(): Work };
  Monitoring: { _disconnectAll(): Work };
  Agent: {
    _openHistory(): Work;
    /** Counts of what was removed. */
    _maintainHistory(): Promise<Record<string, number>>;
    _cleanupOwner(ended: LocalIpcContext): Work;
    _shutdown(): Work;
  };
  LocalTerminal: { _cleanupOwner(ended: LocalIpcContext): Work; _shutdown(): Work };
  LocalFile: {
    _cleanupOwner(ended: LocalIpcContext): Work;
    _shutdown(): Work;
    _authorizePreview(url: string, webContentsId: number | null, resourceType: string): boolean;
    _respondPreview(request: Request, origin: string): Promise<Response>;
  };
  LocalTransfer: { _cleanupOwner(ended: LocalIpcContext): Work; _shutdown(): Work };
  Sftp: { _shutdown(): Work };
  Command: { add(name: string, cmd: string, groupId: string): Promise<ServiceResult> };
  Cloud: {
    login(code: string): Promise<ServiceResult>;
    initSyncSnapshot(): Work;
    startSync(): unknown;
    stopSync(): unknown;
    record(): unknown;
  };
}

/** Whatever the program does not have, or could not load, is simply missing from what this gives. */
export function findService<K extends keyof DomainServices>(name: K): Partial<DomainServices[K]> {
  return (findServiceClass(name) ?? {}) as Partial<DomainServices[K]>;
}

/** In this order, whenever a page document has ended; remote sessions that no page holds are not kept. */
export const RELEASE_WITH_DOCUMENT: ((ended: LocalIpcContext) => Work | undefined)[] = [
  () => findService('Ssh')._disconnectAll?.(),
  () => findService('Monitoring')._disconnectAll?.(),
  (ended) => findService('Agent')._cleanupOwner?.(ended),
  (ended) => findService('LocalTerminal')._cleanupOwner?.(ended),
  (ended) => findService('LocalFile')._cleanupOwner?.(ended),
  (ended) => findService('LocalTransfer')._cleanupOwner?.(ended),
];

/** All at once, when the program ends. */
export const RELEASE_AT_QUIT: (() => Work | undefined)[] = [
  () => findService('Ssh')._disconnectAll?.(),
  () => findService('Monitoring')._disconnectAll?.(),
  () => findService('LocalTerminal')._shutdown?.(),
  () => findService('LocalFile')._shutdown?.(),
  () => findService('LocalTransfer')._shutdown?.(),
  () => findService('Sftp')._shutdown?.(),
  () => findService('Agent')._shutdown?.(),
];
