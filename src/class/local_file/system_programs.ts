/*
 * Hands a local file or folder to the desktop shell, to open it or to show it in the file manager.
 * Both ways share one guarded course: the path is normalized, followed to its real path, checked
 * for kind and read access, and looked at again before the shell gets it. One lazily made instance
 * keeps the keys of running requests, and its shutdown is registered when it is made.
 */
import { access, constants, stat } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import { requireHandle } from '../../common/common';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { LocalError } from '../../local/local_error';
import { normalizeLocalFilePath } from '../../local/path';
import { realPathOf } from '../../local/real_path';
import { invalidRequest } from '../../local/requests';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import { callerSignal } from '../page_document/caller';
import { requestKey } from './cancelable_requests';
import { FileWork } from './file_work';
import { isUnchanged } from './open_file';
import { Places } from './places';

const LIMIT_MS = 5000;
const TOTAL = 16;
const EACH = 4;

/** Opens local files and folders with the system's own programs. */
class LocalFilePrograms {
  readonly #work = new FileWork(LIMIT_MS);
  readonly #places = new Places(TOTAL, EACH);
  /** Files that were opened a moment ago, so that two quick clicks open a file once. */
  readonly #handedOver = new Set<string>();

  open(owner: LocalIpcContext, path: unknown): Promise<void> {
    return this.#handOver(owner, path, (real) => requireHandle('shell').openExternal(real));
  }

  show(owner: LocalIpcContext, path: unknown): Promise<void> {
    return this.#handOver(owner, path, (real) => requireHandle('shell').showInFileManager(real));
  }

  shutdown(): Promise<void> {
    return this.#work.shutdown();
  }

  #handOver(
    owner: LocalIpcContext,
    value: unknown,
    take: (realPath: string) => Promise<void>,
  ): Promise<void> {
    const path = normalizeLocalFilePath(value, process.platform);
    const key = requestKey(owner, path);
    return this.#work.run(callerSignal(owner), async (task) => {
      // Nothing is awaited between this test and the adding of the key, so two requests with the
      // same key can't both pass. A refusal here comes before the `try`, so it leaves the first
      // request's key in place.
      if (this.#handedOver.has(key)) throw invalidRequest();
      using _place = this.#places.take(owner, path);
      this.#handedOver.add(key);
      try {
        const found = await look(path);
        task.check();
        if (!found.info.isFile() && !found.info.isDirectory()) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
        await access(systemPath(found.realPath), constants.R_OK);
        // The steps above wait for the disk, and the path may lead elsewhere by now. If a link led
        // to `/a/x` at first and leads to `/a/y` now, the real paths differ and nothing is opened.
        const now = await look(path);
        if (now.realPath !== found.realPath || !isUnchanged(found.info, now.info))
          throw new LocalError('LOCAL_FILE_CHANGED');
        task.check();
        // The system's own message is left out, since it may name the file.
        await take(found.realPath).catch(() => {
          throw new LocalError('LOCAL_SYSTEM_OPEN_FAILED');
        });
      } finally {
        this.#handedOver.delete(key);
      }
    });
  }
}

export const localFilePrograms = lazy(() => {
  const programs = new LocalFilePrograms();
  onQuit('opened programs', () => programs.shutdown());
  return programs;
});

async function look(path: string) {
  const realPath = await realPathOf(path);
  // Big integers keep inode numbers and nanosecond times exact for the comparison.
  return { realPath, info: await stat(systemPath(realPath), { bigint: true }) };
}
