import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';

/** Reads private key files of this machine. */
export class SSHKeyLoader {
  /** Names in the home folder's `.ssh`, in the order in which they are looked for. */
  static readonly defaultKeyFiles = ['id_ed25519', 'id_rsa', 'id_ecdsa', 'id_dsa'];

  /** Reads the file at the path; without a path, the first default key file that exists, or null. */
  static async loadPrivateKey(customPath?: string): Promise<string | null> {
    if (customPath) {
      const file = SSHKeyLoader.resolvePath(customPath);
      if (!existsSync(file)) throw new Refusal(say('KEY_FILE_GONE', { path: file }));
      return readFile(file, 'utf8');
    }
    const candidates = SSHKeyLoader.defaultKeyFiles.map((name) => join(homedir(), '.ssh', name));
    const file = candidates.find((candidate) => existsSync(candidate));
    return file ? readFile(file, 'utf8') : null;
  }

  static resolvePath(path: string): string {
    return path.startsWith('~') ? join(homedir(), path.slice(1)) : resolve(path);
  }
}
