/** Never run: changes that macOS leaves to the helper, where the program has no hold on a folder. */
import { lchmodSync } from 'node:fs';
import { posix } from 'node:path';
import koffi from 'koffi';
import { LocalFileError } from '../../class/local/path';
import type { AttributesRequest, RemoveRequest } from '../operations';
import { HeldFolder } from './folder';
import { requireFolder, requireNode } from './identity';
import { check } from './system_calls';

const RECURSIVE = 1;

export function setAttributes({ path, expected, attributes }: AttributesRequest): void {
  requireMac();
  using folder = HeldFolder.at(posix.dirname(path));
  const name = posix.basename(path);
  requireFolder(folder.info, expected);
  const node = folder.lstat(name);
  requireNode(node, expected);
  if (node.isSymbolicLink() || !('mode' in attributes)) throw unsupported();
  folder.enter();
  lchmodSync(name, attributes.mode);
}

export function remove({ path, expected }: RemoveRequest): void {
  requireMac();
  using folder = HeldFolder.at(posix.dirname(path));
  const name = posix.basename(path);
  requireFolder(folder.info, expected);
  requireNode(folder.lstat(name), expected);
  const library = koffi.load('/usr/lib/libremovefile.dylib');
  const removeFile = library.func('int removefile(const char *path, void *state, uint32_t flags)');
  folder.enter();
  check(removeFile(name, null, RECURSIVE));
}

function requireMac(): void {
  if (process.platform !== 'darwin') throw unsupported();
}

const unsupported = () => new LocalFileError('LOCAL_FILE_UNSUPPORTED');
