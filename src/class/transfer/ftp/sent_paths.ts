import { posix } from 'node:path';
import { namesIn } from '../../ftp/listing';
import type { FtpLine } from '../../ftp/sessions';
import { withoutCase } from './alike_names';

/**
 * The paths on the server that one upload has sent so far. Servers on Windows take "Config.php" for
 * "config.php", while a folder here can hold both: the second file would replace the first.
 */
export class SentPaths {
  /** The paths that were sent. The key is the same path without its case. */
  private readonly paths = new Map<string, string>();

  add(path: string): void {
    this.paths.set(withoutCase(path), path);
  }

  /** Adds a path, and tells whether it would replace a file that was sent under another name. */
  async meets(line: FtpLine, path: string): Promise<boolean> {
    const earlier = this.paths.get(withoutCase(path));
    this.add(path);
    if (earlier === undefined || earlier === path) return false;
    if ((await namesIn(line, posix.dirname(path))).has(posix.basename(path))) return false;
    return line.inTurn(async (commands) => (await commands.findUnlisted(path)) !== undefined);
  }
}
