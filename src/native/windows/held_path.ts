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

  constructor(folder: string) {
    const { root } = win32.parse(folder);
    const names = folder.slice(root.length).split('\\').filter(Boolean);
    try {
      let info = this.#hold(root);
      for (let count = 1; count <= names.length; count++)
        info = this.#hold(win32.join(root, ...names.slice(0, count)));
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
