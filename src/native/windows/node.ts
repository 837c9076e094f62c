/** Calls of Windows that Node doesn't offer. Untested: this has never run. */

import koffi from 'koffi';
import { LocalError } from '../../local/local_error';

const kernel = koffi.load('kernel32.dll');

const CreateFile = kernel.func(
  'intptr_t __stdcall CreateFileW(const char16_t *name, uint32_t access, uint32_t share, void *security, uint32_t creation, uint32_t flags, void *template)',
);
const CloseHandle = kernel.func('int __stdcall CloseHandle(intptr_t handle)');
const GetInformation = kernel.func(
  'int __stdcall GetFileInformationByHandle(intptr_t handle, _Out_ uint8_t *information)',
);
const GetInformationOf = kernel.func(
  'int __stdcall GetFileInformationByHandleEx(intptr_t handle, int kind, _Out_ uint8_t *information, uint32_t size)',
);
const SetInformationOf = kernel.func(
  'int __stdcall SetFileInformationByHandle(intptr_t handle, int kind, uint8_t *information, uint32_t size)',
);
const ReadFile = kernel.func(
  'int __stdcall ReadFile(intptr_t handle, _Out_ uint8_t *bytes, uint32_t size, _Out_ uint32_t *count, void *overlapped)',
);
const ReplaceFile = kernel.func(
  'int __stdcall ReplaceFileW(const char16_t *replaced, const char16_t *replacement, const char16_t *backup, uint32_t flags, void *, void *)',
);
const GetFileAttributes = kernel.func('uint32_t __stdcall GetFileAttributesW(const char16_t *name)');
const GetLogicalDrives = kernel.func('uint32_t __stdcall GetLogicalDrives()');
const GetLastError = kernel.func('uint32_t __stdcall GetLastError()');

/** Rights to ask for when a node is opened. The handle has only these. */
export const ACCESS = { readAttributes: 0x80, writeAttributes: 0x100, delete: 0x10000, read: 0x80000000 };
/** What others may do to the node while the handle is open. */
export const SHARE = { read: 1, write: 2, delete: 4 };

const OPEN_EXISTING = 3;
/** With these flags folders can be opened, too, and a link or a junction is opened itself. */
const BACKUP_SEMANTICS_AND_REPARSE_POINT = 0x02200000;
const KIND = { basic: 0, rename: 3, disposition: 4 };
const BASIC_SIZE = 40;
const NO_ATTRIBUTES = 0xffffffff;
/** Stands for "no attributes". A zero would leave them as they are. */
const NORMAL = 0x80;
/** Codes for a replacement in which the system has stopped between its two renames. */
const REPLACED_IN_PART = [1175, 1176, 1177];

/** The names that other systems have for these errors. Every other one becomes "not supported". */
const ERRORS = new Map([
  [2, 'ENOENT'],
  [3, 'ENOENT'],
  [5, 'EACCES'],
  [17, 'EXDEV'],
  // Another program has the node open. Node calls it EBUSY, which elsewhere stands for a mounted folder.
  [32, 'ESHARE'],
  [80, 'EEXIST'],
  [112, 'ENOSPC'],
  [183, 'EEXIST'],
]);

export interface NodeInformation {
  attributes: number;
  /** The volume's serial number. */
  device: string;
  inode: string;
  modifiedNs: string;
  size: string;
  links: number;
}

/**
 * A node that is held open until its block ends. By default nobody can rename, delete or replace it
 * meanwhile, so that what has been looked at is what gets changed.
 */
export class HeldNode {
  readonly #handle: number;

  constructor(
    readonly path: string,
    access: number,
    share = SHARE.read | SHARE.write,
  ) {
    this.#handle = Number(
      CreateFile(path, access, share, null, OPEN_EXISTING, BACKUP_SEMANTICS_AND_REPARSE_POINT, null),
    );
    if (this.#handle === -1) throw lastError();
  }

  get info(): NodeInformation {
    const bytes = Buffer.alloc(52);
    check(GetInformation(this.#handle, bytes));
    return {
      attributes: bytes.readUInt32LE(0),
      modifiedNs: nanoseconds(bytes.readBigInt64LE(20)),
      device: String(bytes.readUInt32LE(28)),
      size: String((BigInt(bytes.readUInt32LE(32)) << 32n) | BigInt(bytes.readUInt32LE(36))),
      links: bytes.readUInt32LE(40),
      inode: String((BigInt(bytes.readUInt32LE(44)) << 32n) | BigInt(bytes.readUInt32LE(48))),
    };
  }

  /** When anything about the node last changed, its name and rights included. */
  get changedNs(): string {
    return nanoseconds(this.#basicInformation().readBigInt64LE(24));
  }

  /** Renames the node. Refuses a name that is taken. */
  rename(target: string): void {
    const name = Buffer.from(target, 'utf16le');
    const bytes = Buffer.alloc(20 + name.length + 2);
    bytes.writeUInt32LE(name.length, 16);
    name.copy(bytes, 20);
    check(SetInformationOf(this.#handle, KIND.rename, bytes, bytes.length));
  }

  /** The node's times stay as they are, because a zero leaves them. */
  setAttributes(attributes: number): void {
    const bytes = Buffer.alloc(BASIC_SIZE);
    bytes.writeUInt32LE(attributes || NORMAL, 32);
    check(SetInformationOf(this.#handle, KIND.basic, bytes, bytes.length));
  }

  /** Deletes the node, when its block ends. */
  remove(): void {
    check(SetInformationOf(this.#handle, KIND.disposition, Buffer.from([1]), 1));
  }

  /** The file's first bytes, or fewer when there are no more. */
  read(size: number): Buffer {
    const content = Buffer.alloc(size);
    let length = 0;
    while (length < size) {
      const count = [0];
      check(ReadFile(this.#handle, content.subarray(length), size - length, count, null));
      if (!count[0]) break;
      length += count[0];
    }
    return content.subarray(0, length);
  }

  [Symbol.dispose](): void {
    CloseHandle(this.#handle);
  }

  #basicInformation(): Buffer {
    const bytes = Buffer.alloc(BASIC_SIZE);
    check(GetInformationOf(this.#handle, KIND.basic, bytes, bytes.length));
    return bytes;
  }
}

export function driveRoots(): string[] {
  const drives = GetLogicalDrives();
  return [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ']
    .filter((_, bit) => drives & (1 << bit))
    .map((letter) => `${letter}:\\`);
}

/** The attributes of a node. A link isn't followed. */
export function attributesOf(path: string): number {
  const attributes = GetFileAttributes(path);
  if (attributes === NO_ATTRIBUTES) throw lastError();
  return attributes;
}

/**
 * Gives the target the replacement's content. The target keeps its rights, and its old node gets the backup's
 * name.
 */
export function replaceFile(target: string, replacement: string, backup: string): void {
  if (ReplaceFile(target, replacement, backup, 0, null, null) !== 0) return;
  if (REPLACED_IN_PART.includes(GetLastError())) throw new LocalError('LOCAL_OPERATION_OUTCOME_UNKNOWN');
  throw lastError();
}

/** Converts a time of Windows, which counts steps of 100 nanoseconds since 1601. */
function nanoseconds(ticks: bigint): string {
  return String((ticks - 116_444_736_000_000_000n) * 100n);
}

export function check(result: number): void {
  if (result === 0) throw lastError();
}

function lastError(): Error & { code: string } {
  const code = ERRORS.get(GetLastError()) ?? 'ENOTSUP';
  return Object.assign(new Error(code), { code });
}
