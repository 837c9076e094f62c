import { posix } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import pLimit from 'p-limit';
import { requireHandle } from '../../common/common';
import { CodedError, Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { say } from '../../common/say';
import { ancestorsOf } from '../remote_path';
import { failureAt } from '../server/remote_files';
import {
  type ClipboardOperation,
  createSftpClipboardPayload,
  decodeSftpClipboardPayload,
  encodeSftpClipboardPayload,
  SFTP_CLIPBOARD_MIME,
  type SftpClipboardPayload,
} from './clipboard_payload';
import { MAX_DIRECTORY_PATH_LENGTH } from './last_directory';
import type { SftpSession } from './session';
import { sftpSessions } from './sessions';

/** A paste that may go on: what is pasted, and where. */
export interface PasteContext {
  payload: SftpClipboardPayload;
  session: SftpSession;
  targetDirectory: string;
}

interface TrustedCopy {
  payload: SftpClipboardPayload;
  /** The machine on which the files were copied. */
  place: string;
}

/**
 * Copied and cut remote files. They stand on the system's clipboard, where any program can put the like of
 * them, so they count only while they are exactly what this program has put there itself.
 */
class SftpClipboard {
  private trusted: TrustedCopy | null = null;
  /** Reading and writing the clipboard take time, and each must see one state of it. */
  private readonly inTurn = pLimit(1);

  async write(termId: string, operation: ClipboardOperation, paths: string[]): Promise<SftpClipboardPayload> {
    const session = sftpSessions().get(termId);
    if (!session) throw new Refusal(say('PASTE_SOURCE_NOT_CONNECTED'));
    const payload = createSftpClipboardPayload(session.connectionKey, termId, operation, paths);
    await requireSeparatePaths(session, payload.paths);
    try {
      await this.inTurn(() => this.put({ payload, place: session.place }));
    } catch (error) {
      console.error(error);
      this.trusted = null;
      throw new Refusal(say('CLIPBOARD_NOT_WRITTEN'));
    }
    return payload;
  }

  /**
   * Gives the copied files; null when the clipboard holds something else by now, or nothing that still
   * counts.
   */
  read(): Promise<SftpClipboardPayload | null> {
    return this.inTurn(async () => (await this.readTrusted())?.payload ?? null);
  }

  /** Gives everything that a paste rests on, checked once more after the wait for the server. */
  async pasteContext(termId: string, directory: string, nonce: string): Promise<PasteContext> {
    const copy = await this.inTurn(() => this.readTrusted());
    if (!copy) throw new CodedError(say('PASTE_NOTHING_THERE'), 'SFTP_CLIPBOARD_UNAVAILABLE');
    const { payload, place } = copy;
    const changed = new CodedError(say('PASTE_CLIPBOARD_CHANGED'), 'SFTP_CLIPBOARD_CHANGED');
    if (payload.nonce !== nonce) throw changed;
    const session = sftpSessions().get(termId);
    if (!session) throw new CodedError(say('PASTE_TARGET_NOT_CONNECTED'), 'SFTP_SESSION_NOT_FOUND');
    if (session.connectionKey !== payload.sourceConnectionKey) {
      throw new CodedError(say('PASTE_OTHER_SERVER'), 'SFTP_CROSS_SERVER_UNSUPPORTED');
    }
    if (session.place !== place) {
      throw new CodedError(say('PASTE_SOURCE_CHANGED'), 'SFTP_CLIPBOARD_SOURCE_CHANGED');
    }
    const targetDirectory = await requireDirectory(session, directory);
    if (!isDeepStrictEqual(await this.inTurn(() => this.readTrusted()), copy)) throw changed;
    requireUnchanged(session);
    return { payload, session, targetDirectory };
  }

  /** Tells whether this is what was cut last. */
  holdsCut(nonce: string): boolean {
    return this.trusted?.payload.nonce === nonce && this.trusted.payload.operation === 'cut';
  }

  /**
   * Takes moved files from the clipboard, since they can't be pasted again. Files that were copied meanwhile
   * stay there.
   */
  async forgetMoved(nonce: string, moved: string[]): Promise<void> {
    if (moved.length === 0) return;
    await this.inTurn(async () => {
      const copy = await this.readTrusted();
      if (copy?.payload.nonce !== nonce) return;
      const paths = copy.payload.paths.filter((path) => !moved.includes(path));
      if (paths.length > 0) return this.put({ ...copy, payload: { ...copy.payload, paths } });
      await requireHandle('shell').clipboard.clear?.();
      this.trusted = null;
    }).catch((error) => {
      // The files have moved all the same, and a paste of the rest finds out what has become of them.
      console.error(error);
    });
  }

  private async readTrusted(): Promise<TrustedCopy | null> {
    const copy = this.trusted;
    if (!copy) return null;
    const { clipboard } = requireHandle('shell');
    // Where nobody can write to the system's clipboard, our own copy is all there is.
    const content = clipboard.write
      ? await clipboard.readBytes(SFTP_CLIPBOARD_MIME).catch(() => '')
      : JSON.stringify(copy.payload);
    return isDeepStrictEqual(decodeSftpClipboardPayload(content), copy.payload) ? copy : null;
  }

  private async put(copy: TrustedCopy): Promise<void> {
    const content = Buffer.from(encodeSftpClipboardPayload(copy.payload));
    await requireHandle('shell').clipboard.write?.(SFTP_CLIPBOARD_MIME, content);
    this.trusted = copy;
  }
}

export const sftpClipboard = lazy(() => new SftpClipboard());

/** Fails unless all paths exist and none lies within another. */
async function requireSeparatePaths({ files }: SftpSession, paths: string[]): Promise<void> {
  const byLength = [...paths].sort((a, b) => a.length - b.length);
  const found = await Promise.allSettled(byLength.map((path) => files?.lstat(path)));
  const all = new Set(paths);
  for (const [at, path] of byLength.entries()) {
    if (ancestorsOf(path).some((one) => all.has(one))) throw new Refusal(say('COPY_FOLDER_WITH_CONTENT'));
    const look = found[at];
    if (look?.status === 'rejected') throw new Refusal(failureAt(path, look.reason));
  }
}

/** Checks the directory, and gives its path in the shortest form. */
async function requireDirectory(session: SftpSession, directory: string): Promise<string> {
  const isPath =
    typeof directory === 'string' &&
    directory.startsWith('/') &&
    directory.length <= MAX_DIRECTORY_PATH_LENGTH &&
    !directory.includes('\0');
  if (!isPath) throw new Refusal(say('TARGET_FOLDER_INVALID'));
  const path = posix.resolve(directory);
  const found = await session.files?.stat(path).catch((error) => {
    requireUnchanged(session);
    throw error;
  });
  if (!found?.isDirectory()) throw new Refusal(say('PASTE_ONLY_INTO_FOLDERS'));
  return path;
}

function requireUnchanged(session: SftpSession): void {
  if (!session.files) throw new CodedError(say('PASTE_TARGET_CHANGED'), 'SFTP_SESSION_NOT_FOUND');
}
