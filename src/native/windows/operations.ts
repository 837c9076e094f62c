/** The operations on Windows. Untested: they have never run. */
import { LocalError } from '../../local/local_error';
import { archiveOperations } from '../archives';
import { runCommand } from '../command/run_command';
import { create } from '../create';
import { digestOfStart } from '../digest';
import { listingOperations } from '../listing';
import { listTree } from '../local_tree';
import type { NativeOperations } from '../operations';
import { pinningOperations } from '../pinned_folder';
import { finishContent, hasPath, putInPlace, removeBeside } from '../put_in_place';
import { search } from '../search/search';
import { transfer } from '../transfer/transfer';
import { findUnfit } from '../unfit';
import { remove, setAttributes, windowsAttributes } from './attributes';
import { jobKeeper } from './command_processes';
import { WindowsFolder } from './folder';
import { driveRoots } from './node';
import { pin } from './pin';
import { rename } from './rename';
import { replaceText } from './text_replacement';

/**
 * Binds the shared implementations to their Windows parts. What needs a held folder gets `pin` or
 * a function that opens a `WindowsFolder`, and what needs no such part is passed on as it is.
 * Groups and single entries land in one object, so of two entries with the same name the later one
 * would win.
 */
export const operations: NativeOperations = {
  ...pinningOperations(pin),
  ...listingOperations(windowsAttributes),
  // Takes the same `pin` as the pinning group above, so a folder that is pinned for a search has
  // to pass the same identity check.
  search: (request, news) => search(request, news, { pin, readAttributes: windowsAttributes }),
  windowsDrives: driveRoots,
  // Hands over a way to open a folder, not an open one, so that the shared code decides on the
  // path and the moment.
  create: (request) => create((path) => new WindowsFolder(path), request),
  rename,
  setAttributes,
  remove,
  replaceText,
  trashFile() {
    // The recycle bin takes files from the shell alone.
    throw new LocalError('LOCAL_TRASH_UNAVAILABLE');
  },
  transfer: (request, progress) => transfer((path) => new WindowsFolder(path), request, progress),
  listTree,
  digestOfStart,
  ...archiveOperations,
  findUnfit,
  hasPath,
  // The step in the middle does nothing here.
  putInPlace: (request, progress) => putInPlace(request, () => undefined, progress),
  removeBeside,
  finishContent,
  runCommand: (request, progress) => runCommand(jobKeeper, request, progress),
};
