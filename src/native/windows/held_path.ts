import { win32 } from 'node:path';
import { LocalFileError } from '../../class/local/path';
import {
  ACCESS,
  ATTRIBUTE,
  close,
  type Handle,
  information,
  type NodeInformation,
  open,
} from './system_calls';

/**
 * Never run: a folder and all folders above it, held open so that nobody can rename or delete one of
 * them. A path into the folder leads to the same place until it is closed.
 */
export class HeldPath {
  readonly #handles: Handle[] = [];
  /** Of the folder itself. */
  readonly info: NodeInformation;

  /** Tells of every folder on the way, the root first. */
  constructor(folder: string, onFolder?: (path: string, info: NodeInformation) => void) {
    const { root } = win32.parse(folder);
    const names = folder.slice(root.length).split('\\').filter(Boolean);
    try {
      let path = root;
      let info = this.#hold(path);
      onFolder?.(path, info);
      for (const name of names) {
        path = win32.join(path, name);
        info = this.#hold(path);
        onFolder?.(path, info);
      }
      this.info = info;
    } catch (error) {
      this.close();
      throw error;
    }
  }

  close(): void {
    for (const handle of this.#handles.splice(0)) close(handle);
  }

  #hold(path: string): NodeInformation {
    const handle = open(path, ACCESS.readAttributes);
    this.#handles.push(handle);
    const info = information(handle);
    if (!(info.attributes & ATTRIBUTE.directory) || info.attributes & ATTRIBUTE.reparsePoint)
      throw new LocalFileError('LOCAL_FILE_CHANGED');
    return info;
  }
}
