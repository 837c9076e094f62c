import pLimit from 'p-limit';
import { THIS_MACHINE } from '../place';
import { nativeHelper } from '../process/native_helper';
import { tidyUp } from './files_beside';

/** Each has a process of its own: in a network folder that has gone, it hangs until that is killed. */
const AT_ONCE = 4;

/** Removes or brings to its end what an earlier run of the program has left beside files of this machine. */
export function tidyHere(): Promise<void> {
  const inTurn = pLimit(AT_ONCE);
  const call = { signal: new AbortController().signal };
  return tidyUp(THIS_MACHINE, {
    exists: (path) => inTurn(() => nativeHelper.read('hasPath', path, call)),
    remove: (path) => inTurn(() => nativeHelper.change('removeBeside', path, call)),
    rename: (arrived, target) =>
      inTurn(() => nativeHelper.change('putInPlace', { arrived, target, overwrite: false }, call)),
    finish: (content) => inTurn(() => nativeHelper.change('finishContent', content, call)),
  });
}
