import { createRequire } from 'node:module';
import { lazy } from '../../common/lazy';

/** The start would wait for its many files, and only those need it who talk to a model or read the web. */
export const undici = lazy(() => createRequire(import.meta.url)('undici') as typeof import('undici'));
