import { closeSync, mkdirSync, openSync } from 'node:fs';
import type { HoldFolder } from './held_folder';
import { changed } from './identity';
import type { CreateRequest } from './operations';

export function create(hold: HoldFolder, { folder: expected, name, kind }: CreateRequest): void {
  using folder = hold(expected.realPath);
  if (!folder.isIdentity(expected)) throw changed();
  const path = folder.pathTo(name);
  if (kind === 'directory') mkdirSync(path);
  else closeSync(openSync(path, 'wx'));
}
