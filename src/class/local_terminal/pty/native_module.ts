import { createRequire } from 'node:module';
import { dirname, resolve } from 'node:path';

interface Loader {
  loadNativeModule(name: string): { dir: string; module: unknown };
}

/**
 * Loads native code of the pseudo-terminal library. Also gives the folder in which the library has found it.
 */
export function loadNativeModule<T>(name: string): { folder: string; module: T } {
  const require = createRequire(import.meta.url);
  const path = require.resolve('node-pty/lib/utils');
  const { dir, module } = (require(path) as Loader).loadNativeModule(name);
  return { folder: resolve(dirname(path), dir), module: module as T };
}
