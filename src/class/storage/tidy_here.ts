import pLimit from 'p-limit';
import { THIS_MACHINE } from '../place';
import { nativeHelper } from '../process/native_helper';
import { LyingBeside, tidyUp } from './files_beside';

/**
 * So many paths are looked at together. Each look has a process of its own: in a network folder that has
 * gone, it hangs until that is killed.
 */
const AT_ONCE = 4;

/** Removes what was left beside files of this machine, or brings it to its end. */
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

/**
 * All files that an operation of the helper has lying beside somebody's, as the helper tells from time to
 * time. What is left after a kill is tidied up at once: until the next start the person may have gone on with
 * their own files.
 */
export class HelperFilesBeside extends LyingBeside {
  override [Symbol.dispose](): void {
    super[Symbol.dispose]();
    if (this.noted.size > 0) void tidyHere();
  }
}
