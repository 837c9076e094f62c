/** Looks up one name after the other among the hashed ones. */
import { parentPort, workerData } from 'node:worker_threads';
import { type HashedName, hashesOf } from './hashed_names';

const hashes = workerData as string[];
parentPort?.on('message', (name: string) =>
  parentPort?.postMessage({ name, hashes: hashesOf(name, hashes) } satisfies HashedName),
);
