import { LocalFileError } from '../../class/local/path';
import type { PinRequest } from '../operations';
import type { Pin } from '../pinned_folder';
import { HeldFolder } from './folder';
import { changed, isIdentity } from './identity';

export function pin(request: PinRequest): Pin {
  const folder = HeldFolder.within(request.root, request.path);
  if (!isIdentity(folder.info, request)) {
    folder[Symbol.dispose]();
    throw changed();
  }
  return {
    volume: null,
    names: () => folder.names(),
    lstat: (name) => folder.lstat(name),
    open: (name) => folder.open(name).descriptor,
    guard() {
      throw new LocalFileError('LOCAL_FILE_UNSUPPORTED');
    },
    [Symbol.dispose]: () => folder[Symbol.dispose](),
  };
}
