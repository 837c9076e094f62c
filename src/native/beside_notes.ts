import type { FileBeside } from '../types/file_beside';

/**
 * What an operation has lying beside somebody's files. The program knows of it before it exists, so that no kill leaves
 * anything that nobody can name.
 */
export class BesideNotes {
  readonly #files = new Map<string, FileBeside>();

  /** `tell` gives the program all of them. */
  constructor(private readonly tell: () => Promise<unknown>) {}

  get files(): FileBeside[] {
    return [...this.#files.values()];
  }

  /** Belongs before the file is made. */
  async note(file: FileBeside): Promise<void> {
    this.#files.set(file.path, file);
    await this.tell();
  }

  /** Nothing lies there any more. */
  forget(path: string): void {
    this.#files.delete(path);
  }
}
