/*
 * Holds a requested folder and hands it to shared code as a `Pin`, whose disposal closes the
 * folder.
 */
import { LocalError } from '../../local/local_error';
import { changed, isIdentity } from '../identity';
import type { PinRequest } from '../operations';
import type { Pin } from '../pinned_folder';
import { PosixFolder } from './folder';

export function pin(request: PinRequest): Pin {
  const folder = PosixFolder.within(request.root, request.path);
  if (!isIdentity(folder.info, request)) {
    // There is no `using` above, as the folder must outlive this call, so a mismatch closes it by
    // hand.
    folder[Symbol.dispose]();
    throw changed();
  }
  return {
    volume: null,
    names: () => folder.names(),
    lstat: (name) => folder.lstat(name),
    open: (name) => folder.open(name).descriptor,
    guard() {
      throw new LocalError('LOCAL_FILE_UNSUPPORTED');
    },
    [Symbol.dispose]: () => folder[Symbol.dispose](),
  };
}
