import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

/** Beside the main process in every build; tests name the ones that they have made. */
const FOLDER: string = import.meta.env.VITE_THREADS ?? import.meta.dirname;

/** Never keeps the program open. */
export function startThread(
  name:
    | 'agent_text_thread'
    | 'certificate_thread'
    | 'file_thread'
    | 'hashed_names_thread'
    | 'key_thread'
    | 'page_thread'
    | 'small_files_thread',
  workerData?: unknown,
): Worker {
  const thread = new Worker(join(FOLDER, `${name}.cjs`), { execArgv: [], workerData });
  thread.unref();
  return thread;
}
