import { type ClosingScope, closeParts, THIS_MACHINE } from '../../open_parts';

/** Closes everything of this machine, or some tabs or a pane of it; true when it may go off the page. */
export function requestLocalWorkspaceClose(scope: Omit<ClosingScope, 'resourceKey'> = {}): Promise<boolean> {
  const error = 'errors.LOCAL_INTERNAL_ERROR';
  return closeParts({ ...scope, resourceKey: THIS_MACHINE }, { errors: { failed: error, held: error } });
}
