import { type BigIntStats, closeSync, constants, fstatSync, lstatSync, openSync } from 'node:fs';
import { renameNoReplace, standIn } from './system_calls';

/** Linux's O_PATH, which Node doesn't name: it asks for no right to read the folder. */
const PATH_ONLY = process.platform === 'linux' ? 0x200000 : 0;
const HOLD = PATH_ONLY | constants.O_DIRECTORY;

/**
 * A folder that is held open: what is done in it by a bare name happens in this folder, also when it
 * has been moved, or when another one stands at its path.
 */
export class HeldFolder {
  readonly #descriptor: number;

  /** Follows links on the way, so that the caller must compare what it got. */
  constructor(path: string) {
    this.#descriptor = openSync(path, HOLD);
  }

  get info(): BigIntStats {
    return fstatSync(this.#descriptor, { bigint: true });
  }

  /** Of the node itself, when it is a link. */
  lstat(name: string): BigIntStats {
    standIn(this.#descriptor);
    return lstatSync(name, { bigint: true });
  }

  /** Refuses a name that is taken. */
  rename(name: string, newName: string, to: HeldFolder = this): void {
    renameNoReplace(this.#descriptor, name, to.#descriptor, newName);
  }

  close(): void {
    closeSync(this.#descriptor);
  }
}
