/*
 * Reads and writes the extended attributes of files by calling the C library that is already
 * loaded in this process. Values go in as bytes and come back as text, and an access list is
 * stored as just another attribute.
 */
import koffi from 'koffi';

const libc = koffi.load(null);
const set = libc.func(
  'int setxattr(const char *path, const char *name, const uint8_t *value, size_t size, int flags)',
);
const list = libc.func('intptr_t listxattr(const char *path, _Out_ uint8_t *names, size_t size)');
const get = libc.func(
  'intptr_t getxattr(const char *path, const char *name, _Out_ uint8_t *value, size_t size)',
);

export function setAttribute(path: string, name: string, value: Uint8Array): void {
  if (set(path, name, value, value.length, 0) !== 0) throw new Error(`${path} takes no ${name}`);
}

/** Every name with its value. */
export function attributesOf(path: string): [name: string, value: string][] {
  // Serves for the names and then for each value; the names are a string before the first value
  // overwrites them. A failed listing returns -1, which gives no names.
  const bytes = Buffer.alloc(4096);
  const names = bytes.toString('utf8', 0, Number(list(path, bytes, bytes.length))).split('\0');
  // Each name ends with a zero byte, so the last piece is empty.
  return names.filter(Boolean).map((name) => {
    const length = Number(get(path, name, bytes, bytes.length));
    return [name, bytes.toString('utf8', 0, length)];
  });
}

/** Also lets the user with the number 99 read and write, as the system stores it. */
export function addToAccessList(path: string): void {
  const nobody = 0xffff_ffff;
  const entries = [
    [1, 6, nobody],
    [2, 6, 99],
    [4, 4, nobody],
    [16, 6, nobody],
    [32, 4, nobody],
  ];
  // Four bytes of head, then eight per entry: the one for user 99 starts at byte 12, with its id
  // at 16, and the whole takes 44.
  const list = Buffer.alloc(4 + entries.length * 8);
  list.writeUInt32LE(2);
  for (const [at, [tag = 0, rights = 0, id = 0]] of entries.entries()) {
    list.writeUInt16LE(tag, 4 + at * 8);
    list.writeUInt16LE(rights, 6 + at * 8);
    list.writeUInt32LE(id, 8 + at * 8);
  }
  setAttribute(path, 'system.posix_acl_access', list);
}
