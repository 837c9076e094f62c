import fs from 'node:fs';
import { keepsNameBytes, systemPath, textOfPath } from '../common/byte_names';
import { keepBytesOfNames } from '../common/library_names';

/** All calls that the archive library makes with a path. */
const METHODS = [
  ...(['lstatSync', 'statSync', 'openSync', 'mkdirSync', 'chmodSync', 'utimesSync'] as const),
  ...(['renameSync', 'unlinkSync', 'rmdirSync'] as const),
];

type Method = (...args: unknown[]) => unknown;

/**
 * Keeps all bytes of names, which the archive library handles as texts only. This holds for `work` that ends
 * before it returns.
 */
export function withAllBytesOfNames<T>(work: () => T): T {
  if (!keepsNameBytes) return work();
  const { readlinkSync } = fs;
  const methods = METHODS.map((name) => [name, fs[name] as Method] as const);
  const reach = (arg: unknown) => (typeof arg === 'string' ? systemPath(arg) : arg);
  const forgetBytes = keepBytesOfNames();
  for (const [name, method] of methods)
    Object.assign(fs, { [name]: (...args: unknown[]) => method(...args.map(reach)) });
  Object.assign(fs, { readlinkSync: (path: string) => textOfPath(readlinkSync(systemPath(path), 'buffer')) });
  try {
    return work();
  } finally {
    Object.assign(fs, Object.fromEntries(methods), { readlinkSync });
    forgetBytes();
  }
}
