/**
 * Works out where a transfer writes. The directory and the name come from outside; the whole path never does.
 */
import { posix, win32 } from 'node:path';
import { TransferError } from '../../common/transfer_error';
import { localFilePathKey, normalizeLocalFilePath, requireLocalFileName } from '../../local/path';
import { transferText } from './requests';

const MAX_NAME_LENGTH = 256;

/** The rules for paths on this machine, or on the one that `platform` names. */
export const localPaths = (platform: string) => (platform === 'win32' ? win32 : posix);

/** Gives the name that a path ends with. */
export function requireLeaf(path: string, paths: typeof posix): string {
  const leaf = transferText(paths.basename(path), MAX_NAME_LENGTH);
  if (leaf === '.' || leaf === '..') throw invalid();
  return leaf;
}

export function resolveSftpUploadTarget(
  directory: string,
  sourcePath: string,
  platform: string = process.platform,
): string {
  const paths = localPaths(platform);
  const isAbsolute = posix.isAbsolute(transferText(directory)) && paths.isAbsolute(transferText(sourcePath));
  if (!isAbsolute) throw invalid();
  return transferText(posix.join(directory, requireLeaf(sourcePath, paths)));
}

export function resolveSftpDownloadTarget(
  directory: string,
  leaf: string,
  platform: string = process.platform,
): string {
  try {
    const parent = normalizeLocalFilePath(directory, platform);
    const paths = localPaths(platform);
    const joined = paths.join(parent, requireLocalFileName(leaf, platform));
    const target = normalizeLocalFilePath(joined, platform);
    if (localFilePathKey(paths.dirname(target), platform) === localFilePathKey(parent, platform))
      return target;
  } catch {
    // The caller isn't told which of the rules the name breaks.
  }
  throw invalid();
}

/** Gives the same text for each spelling of one local file. */
export function normalizeLocalTransferClaimTarget(path: string, platform: string = process.platform): string {
  if (platform !== 'win32') return posix.resolve(path);
  return win32
    .resolve(path)
    .replace(/^\\\\\?\\(UNC\\)?/i, (_, share?: string) => (share ? '\\\\' : ''))
    .toLowerCase();
}

/** The targets that transfers write to now, so that no two of them write to the same one. */
export class TargetClaims {
  private readonly claims = new Set<string>();

  /**
   * Claims all targets or, when one of them is taken or named twice, none. The same path in another scope is another
   * target.
   */
  claim(...targets: [scope: string, target: string][]): string[] | null {
    const keys = targets.map((target) => JSON.stringify(target));
    if (new Set(keys).size < keys.length || keys.some((key) => this.claims.has(key))) return null;
    for (const key of keys) this.claims.add(key);
    return keys;
  }

  isTaken(target: [scope: string, target: string]): boolean {
    return this.claims.has(JSON.stringify(target));
  }

  release(keys: string[]): void {
    for (const key of keys) this.claims.delete(key);
  }
}

const invalid = () => new TransferError('SFTP_TRANSFER_INVALID');
