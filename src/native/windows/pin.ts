/** Holds a folder on Windows while it is read. Untested: this has never run. */
import { closeSync, fstatSync, lstatSync, openSync } from 'node:fs';
import { win32 } from 'node:path';
import { sha256 } from '../../common/digest';
import { MAX_CHANGED_BYTES } from '../../local/changed_file_limit';
import { changed } from '../identity';
import { openNames } from '../names';
import type { GuardRequest, PinRequest } from '../operations';
import type { Pin } from '../pinned_folder';
import { ATTRIBUTE } from './attribute_bits';
import { WindowsFolder } from './folder';
import { isIdentity } from './identity';
import { ACCESS, HeldNode, SHARE } from './node';

/**
 * Opens the folder first and compares its identity afterwards, so that the check is about the very
 * node that is held. The caller owns the result and must dispose of it, which is why the folder
 * isn't bound with `using`.
 */
export function pin(request: PinRequest): Pin {
  const folder = new WindowsFolder(request.path, request.root);
  const { info } = folder;
  if (!isIdentity(info, request)) {
    folder[Symbol.dispose]();
    throw changed();
  }
  // At most one file is guarded per pin. If `guard` throws, this stays null and another attempt is
  // possible.
  let guarded: HeldNode | null = null;
  const pathOf = (name: string) => win32.join(folder.path, name);
  return {
    volume: info.device,
    names: () => openNames(folder.path),
    lstat: (name) => lstatSync(pathOf(name), { bigint: true }),
    // The caller has to close the descriptor that it gets. After a mismatch it gets none, so it is
    // closed here.
    open(name) {
      const descriptor = openSync(pathOf(name), 'r');
      // A link to another volume may have taken the name.
      if (String(fstatSync(descriptor, { bigint: true }).dev) === info.device) return descriptor;
      closeSync(descriptor);
      throw changed();
    },
    guard(file) {
      if (guarded) throw changed();
      guarded = guard(pathOf(file.name), file);
    },
    [Symbol.dispose]() {
      guarded?.[Symbol.dispose]();
      folder[Symbol.dispose]();
    },
  };
}

/** Keeps everybody from writing to the file. It can still be read, renamed and deleted. */
function guard(path: string, expected: GuardRequest): HeldNode {
  // Sharing is 1 | 4 = 5, without the 2 for writing. Opening therefore fails, too, while somebody
  // already has the file open for writing.
  const file = new HeldNode(path, ACCESS.read | ACCESS.readAttributes, SHARE.read | SHARE.delete);
  try {
    const { info } = file;
    const isFile = !(info.attributes & (ATTRIBUTE.directory | ATTRIBUTE.reparsePoint));
    const isSmall = Number(info.size) <= MAX_CHANGED_BYTES;
    // Comes before the read, so that a file over the limit is never loaded. A size of exactly
    // `MAX_CHANGED_BYTES` passes.
    if (!isIdentity(info, expected) || !isFile || info.links !== 1 || !isSmall) throw changed();
    const content = file.read(Number(info.size));
    if (sha256(content) !== expected.digest) throw changed();
    // The handle stays open and now belongs to the pin. Only a failure closes it here.
    return file;
  } catch (error) {
    file[Symbol.dispose]();
    throw error;
  }
}
