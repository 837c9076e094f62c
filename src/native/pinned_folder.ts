import { type BigIntStats, closeSync, fstatSync, readSync } from 'node:fs';
import { LocalError } from '../local/local_error';
import type { LocalErrorCode } from '../types/local_error_code';
import type { Names } from './names';
import type { GuardRequest, NodeInfo, PinningOperations, PinRequest } from './operations';

/** How a platform holds a folder. */
export interface Pin extends Disposable {
  /** On Windows, the number of the folder's volume. */
  readonly volume: string | null;
  names(): Names;
  lstat(name: string): BigIntStats;
  /** A descriptor of the file for reading. */
  open(name: string): number;
  guard(request: GuardRequest): void;
}

/** Files are read one after the other, piece by piece, so more open ones are forgotten ones. */
const MAX_OPEN_FILES = 16;
const MAX_READ_BYTES = 64 * 1024;
/** Enough that a large folder takes few answers, and few enough that each is quick. */
const NAMES_AT_ONCE = 100;

export function pinningOperations(pin: (request: PinRequest) => Pin): PinningOperations {
  let folder: Pin | null = null;
  let names: Names | null = null;
  const files = new Map<number, number>();
  /** Numbers are never used again, so that none ever stands for another file. */
  let lastFile = 0;

  const held = () => folder ?? fail('LOCAL_FILE_UNSUPPORTED');
  const fileOf = (file: number) => files.get(file) ?? fail('LOCAL_FILE_UNSUPPORTED');

  function endNames(): void {
    names?.closeSync();
    names = null;
  }

  function releaseFolder(): void {
    for (const descriptor of files.values()) closeSync(descriptor);
    files.clear();
    endNames();
    folder?.[Symbol.dispose]();
    folder = null;
  }

  return {
    pinFolder(request) {
      releaseFolder();
      folder = pin(request);
      return folder.volume;
    },
    releaseFolder,
    readNames() {
      names ??= held().names();
      const found: string[] = [];
      for (let entry = names.readSync(); entry; entry = names.readSync()) {
        found.push(entry.name);
        if (found.length === NAMES_AT_ONCE) break;
      }
      return found;
    },
    endNames,
    infoOf(node) {
      if ('name' in node) return infoText(held().lstat(requireName(node.name)));
      return infoText(fstatSync(fileOf(node.file), { bigint: true }));
    },
    openFile({ name, maxBytes }) {
      if (files.size >= MAX_OPEN_FILES) fail('LOCAL_RESOURCE_LIMIT');
      const descriptor = held().open(requireName(name));
      const info = fstatSync(descriptor, { bigint: true });
      if (!info.isFile() || info.size > maxBytes) {
        closeSync(descriptor);
        fail('LOCAL_FILE_CHANGED');
      }
      lastFile += 1;
      files.set(lastFile, descriptor);
      return lastFile;
    },
    readFile({ file, length, position, maxBytes }) {
      const descriptor = fileOf(file);
      const isAllowed = length >= 0 && length <= MAX_READ_BYTES && position >= 0;
      if (!isAllowed || position + length > maxBytes) fail('LOCAL_RESOURCE_LIMIT');
      const bytes = Buffer.alloc(length);
      return bytes.toString('base64', 0, readSync(descriptor, bytes, 0, length, position));
    },
    closeFile(file) {
      closeSync(fileOf(file));
      files.delete(file);
    },
    guardFile: (request) => held().guard(request),
  };
}

/** Fails unless this is one name in the folder, and no way out of it. */
function requireName(name: string): string {
  if (!name || name === '.' || name === '..' || /[/\0]/.test(name)) fail('LOCAL_FILE_UNSUPPORTED');
  return name;
}

function infoText({ dev, ino, mode, size, mtimeNs, ctimeNs }: BigIntStats): NodeInfo {
  return {
    dev: String(dev),
    ino: String(ino),
    mode: String(mode),
    size: String(size),
    mtimeNs: String(mtimeNs),
    ctimeNs: String(ctimeNs),
  };
}

function fail(code: LocalErrorCode): never {
  throw new LocalError(code);
}
