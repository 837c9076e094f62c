/** Reads many small files, each of which would take the main process a tenth of a millisecond. */
import { readFileSync } from 'node:fs';
import { parentPort } from 'node:worker_threads';
import { systemPath } from '../../../common/byte_names';

parentPort?.on('message', (paths: (string | undefined)[]) => parentPort?.postMessage(paths.map(read)));

function read(path: string | undefined): Uint8Array | undefined {
  if (path === undefined) return undefined;
  try {
    return readFileSync(systemPath(path));
  } catch {
    // The main process reads the file once more when it is sent, and tells why it can't be read.
    return undefined;
  }
}
