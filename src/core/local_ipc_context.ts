import type { InvokeEvent } from '../shell/types';
import type { LocalIpcContext } from '../types/local_ipc_context';

/** Nobody is trusted until the window's document is tracked. */
export function getLocalIpcContext(_event: InvokeEvent): LocalIpcContext | null {
  return null;
}
