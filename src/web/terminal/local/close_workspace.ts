import { type ClosingScope, closeParts, THIS_MACHINE } from '../../open_parts';

/**
 * Closes everything on this machine, or some tabs or a pane, after asking about unfinished work; true when
 * all of it has closed.
 */
export function requestLocalWorkspaceClose(scope: Omit<ClosingScope, 'resourceKey'> = {}): Promise<boolean> {
  const error = 'errors.LOCAL_INTERNAL_ERROR';
  return closeParts({ ...scope, resourceKey: THIS_MACHINE }, { errors: { failed: error, held: error } });
}
