import { createRequire } from 'node:module';
import { lazy } from '../../common/lazy';

/**
 * The library is loaded when it is first needed. The start would wait for its many files, and only talking to
 * models and reading the web need it.
 */
export const undici = lazy(() => createRequire(import.meta.url)('undici') as typeof import('undici'));
