/** The operations on Linux and macOS. They have only been tried on Linux. */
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
import { orphanKeeper, sessionKeeper } from './command_processes';
import { copyExtendedAttributes } from './extended_attributes';
import { PosixFolder } from './folder';
import { pin } from './pin';
import { remove } from './remove';
import { rename } from './rename';
import { setAttributes } from './set_attributes';
import { replaceText } from './text_replacement';
import { trashFile } from './trash';

export const operations: NativeOperations = {
  ...pinningOperations(pin),
  ...listingOperations(() => []),
  // The shared search reaches folders through this system's `pin`. No attributes are reported
  // here, so the reader returns an empty list.
  search: (request, news) => search(request, news, { pin, readAttributes: () => [] }),
  windowsDrives: () => [],
  // `reach` can be handed over without its class because it calls `PosixFolder.#walk` by name and
  // doesn't use `this`.
  create: (request) => create(PosixFolder.reach, request),
  rename,
  setAttributes,
  remove,
  replaceText,
  trashFile,
  transfer: (request, progress) => transfer(PosixFolder.reach, request, progress),
  listTree,
  digestOfStart,
  ...archiveOperations,
  findUnfit,
  hasPath,
  // The attribute calls are declared with Linux's signatures, so elsewhere nothing is copied.
  putInPlace: (request, progress) =>
    putInPlace(request, process.platform === 'linux' ? copyExtendedAttributes : () => undefined, progress),
  removeBeside,
  finishContent,
  // `orphanKeeper` stops and kills all descendants of this process, not just those of one command,
  // so it belongs in a process that has no other children to lose. Any other supervision gets
  // `sessionKeeper`, which signals the command's own process alone.
  runCommand: (request, progress) =>
    runCommand(request.supervision === 'helper' ? orphanKeeper : sessionKeeper, request, progress),
};
