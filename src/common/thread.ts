import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

/**
 * The folder with the scripts of the worker threads. In a build they are beside the main process; tests set
 * the folder that they have built.
 */
const FOLDER: string = import.meta.env.VITE_THREADS ?? import.meta.dirname;

/** Starts a worker thread that doesn't keep the program running. */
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
