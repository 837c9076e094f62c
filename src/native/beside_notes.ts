import type { FileBeside } from '../types/file_beside';

/**
 * Lists what an operation has lying beside somebody's files. The program is told of each file before it
 * exists, so that a kill leaves nothing that nobody knows of.
 */
export class BesideNotes {
  readonly #files = new Map<string, FileBeside>();

  /** `tell` gives the whole list to the program. */
  constructor(private readonly tell: () => Promise<unknown>) {}

  get files(): FileBeside[] {
    return [...this.#files.values()];
  }

  /** To be called before the file is made. */
  async note(file: FileBeside): Promise<void> {
    this.#files.set(file.path, file);
    await this.tell();
  }

  /** To be called when the file is gone. */
  forget(path: string): void {
    this.#files.delete(path);
  }
}
