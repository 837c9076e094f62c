import { asideOf } from '../../native/aside';
import { LyingBeside } from '../storage/files_beside';

/**
 * Keeps note of the temporary file that holds a file's new text, and of the name that the old file may have
 * for a moment, so that nothing is left over after a crash.
 */
export class BesideText implements Disposable {
  private readonly lying = new LyingBeside();
  private readonly paths: readonly string[];

  /** Create this before the temporary file. */
  constructor(path: string) {
    this.paths = [path, asideOf(path)];
    this.lying.become(this.paths.map((beside) => ({ kind: 'copy', path: beside })));
  }

  /** Call this when neither file is there any more. */
  forget(): void {
    this.lying.become([]);
  }

  /** Keeps the files for the person to look at. If the original has gone, its file gets this name back. */
  keepFor(name: string): void {
    this.forget();
    try {
      this.lying.become(this.paths.map((path) => ({ kind: 'original', path, name })));
    } catch {
      // Without the note nobody is told of the files, but nothing removes them, either.
    }
  }

  [Symbol.dispose](): void {
    this.lying[Symbol.dispose]();
  }
}
