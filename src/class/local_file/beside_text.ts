import { asideOf } from '../../native/aside';
import { LyingBeside } from '../storage/files_beside';

/** The new text of a file while it lies beside the old one, and what the old one may be called for a moment. */
export class BesideText implements Disposable {
  private readonly lying = new LyingBeside();
  private readonly paths: readonly string[];

  /** Belongs before the file is made. */
  constructor(path: string) {
    this.paths = [path, asideOf(path)];
    this.lying.become(this.paths.map((beside) => ({ kind: 'copy', path: beside })));
  }

  /** Nothing of it lies there any more. */
  forget(): void {
    this.lying.become([]);
  }

  /** What lies there is for the person to look at, unless the file has gone: then it takes its name. */
  keepFor(name: string): void {
    this.forget();
    try {
      this.lying.become(this.paths.map((path) => ({ kind: 'original', path, name })));
    } catch {
      // Then nobody is told of it, and nothing removes it, either.
    }
  }

  [Symbol.dispose](): void {
    this.lying[Symbol.dispose]();
  }
}
