/**
 * Names three operating systems by the values that Node's `process.platform` uses.
 */
export type Platform = 'win32' | 'darwin' | 'linux';
