/** Linux's extended attributes, which also carry a file's access list and its security label. */
import koffi from 'koffi';
import { check } from './system_calls';

const library = koffi.load(null);
const list = library.func('intptr_t flistxattr(int file, _Out_ uint8_t *names, size_t size)');
const get = library.func('intptr_t fgetxattr(int file, const char *name, _Out_ uint8_t *value, size_t size)');
const set = library.func(
  'int fsetxattr(int file, const char *name, const uint8_t *value, size_t size, int flags)',
);
const remove = library.func('int fremovexattr(int file, const char *name)');

/** Neither a list of names nor a value is ever longer. */
const MAX_BYTES = 64 * 1024;

/** Gives one open file exactly the attributes of another. */
export function copyExtendedAttributes(from: number, to: number): void {
  for (const result of copyEach(from, to)) check(result);
}

/** Does the same as far as the other disk can hold the attributes, and this user may set them. */
export function keepExtendedAttributes(from: number, to: number): void {
  for (const _result of copyEach(from, to));
}

function* copyEach(from: number, to: number): Generator<number> {
  const wanted = read(from);
  const present = read(to);
  for (const name of present.keys()) if (!wanted.has(name)) yield remove(to, name);
  for (const [name, value] of wanted) {
    // Some labels nobody may set, and both files have them from the folder.
    if (!present.get(name)?.equals(value)) yield set(to, name, value, value.length, 0);
  }
}

function read(file: number): Map<string, Buffer> {
  const buffer = Buffer.alloc(MAX_BYTES);
  const names = buffer.toString('utf8', 0, namesLength(file, buffer)).split('\0').filter(Boolean);
  return new Map(
    names.map((name) => [name, Buffer.from(buffer.subarray(0, check(get(file, name, buffer, MAX_BYTES))))]),
  );
}

/** 0 on the many file systems that have no attributes. */
function namesLength(file: number, buffer: Buffer): number {
  try {
    return check(list(file, buffer, MAX_BYTES));
  } catch (error) {
    if ((error as { code?: string }).code === 'ENOTSUP') return 0;
    throw error;
  }
}
