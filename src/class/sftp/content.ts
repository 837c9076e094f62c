/** Whole remote files: texts for the editor, and pictures. */
import { posix } from 'node:path';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { TextEncoding } from '../../types/text_encoding';
import { requirePath } from '../remote_path';
import type { OnServer } from '../server/open_server';
import { isRefused, type RemoteFiles } from '../server/remote_files';
import { STATUS_CODE } from '../server/sftp_numbers';
import { type DecodedText, decodeText, encodeText } from '../storage/encoded_text';
import { changedText, goneText, requireLoaded } from '../storage/loaded_text';
import { contentOf, findPutTarget, putAt, putFile } from './put_file';

/** A larger file doesn't belong in an editor, and would have to fit into memory several times. */
const MAX_BYTES = 4 * 1024 * 1024;
/**
 * Many servers take no more in one request. All requests for a file leave together, so that the distance
 * doesn't count.
 */
const PIECE_BYTES = 32 * 1024;

const PICTURES: Record<string, string> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  svg: 'image/svg+xml',
};

export async function readText(
  onServer: OnServer,
  path: string,
  encoding?: TextEncoding,
): Promise<DecodedText> {
  requirePath(path, say('PATH_MISSING'));
  return onServer(async (files) => {
    const found = await files.find(path);
    if (!found) throw new Refusal(say('FILE_OR_FOLDER_GONE'));
    if (!found.isFile()) throw new Refusal(say('CHOOSE_FILE_NOT_FOLDER'));
    return decodeText(await readWhole(files, path, found.size), encoding);
  });
}

/**
 * Writes a text into a file that exists. Where `loaded` texts are given, the file must still hold one of
 * them.
 */
export async function writeText(
  onServer: OnServer,
  path: string,
  text: string,
  loaded?: string[],
  encoding?: TextEncoding,
): Promise<void> {
  requirePath(path, say('FILE_PATH_MISSING'));
  await onServer(async (files, server) => {
    // A far server's shell takes time to start, so it starts while everything else is sent. Where there is
    // none, the file is saved without it.
    server.runToEnd(':').catch(() => {});
    const bytes = await encodeText(text, encoding);
    const putTarget = await findPutTarget(files, path).catch((error) => {
      throw isRefused(error, STATUS_CODE.NO_SUCH_FILE) ? goneText() : error;
    });
    const { path: target, old } = putTarget;
    if (!old) throw goneText();
    if (!old.isFile()) throw new Refusal(say('NOT_A_FILE'));
    if (loaded && old.size > MAX_BYTES) throw changedText();
    // The old text comes while the new one is sent.
    const compared = loaded && requireOldText(files, target, old.size, loaded, encoding);
    compared?.catch(() => {});
    const requireOld = async () => {
      if (!loaded) return;
      await compared;
      const { size, mtime } = await files.stat(target);
      if (size !== old.size || mtime !== old.mtime) throw changedText();
    };
    await putAt(files, server, putTarget, contentOf(files, bytes), { overwrite: true, requireOld });
  });
}

async function requireOldText(
  files: RemoteFiles,
  path: string,
  size: number,
  loaded: string[],
  encoding: TextEncoding | undefined,
): Promise<void> {
  await requireLoaded(await readWhole(files, path, size), loaded, encoding);
}

/** Writes a text into a new file. Fails when the name is taken. */
export async function writeNewText(
  onServer: OnServer,
  path: string,
  text: string,
  encoding?: TextEncoding,
): Promise<void> {
  requirePath(path, say('FILE_PATH_MISSING'));
  await onServer(async (files, server) =>
    putFile(files, server, path, contentOf(files, await encodeText(text, encoding))),
  );
}

/** Gives a picture as a data URL. */
export async function readPicture(onServer: OnServer, path: string): Promise<string> {
  requirePath(path, say('FILE_PATH_MISSING'));
  return onServer(async (files) => {
    const found = await files.stat(path);
    if (!found.isFile()) throw new Refusal(say('ONLY_FILES_PREVIEWED'));
    const bytes = await readWhole(files, path, found.size);
    const type = PICTURES[posix.extname(path).slice(1).toLowerCase()] ?? 'application/octet-stream';
    return `data:${type};base64,${bytes.toString('base64')}`;
  });
}

/**
 * Reads a whole file. `size` is only what to expect: files of the system say 0 and hold something, and others
 * grow.
 */
async function readWhole(files: RemoteFiles, path: string, size: number): Promise<Buffer> {
  requireSmall(size);
  const file = await files.open(path, 'read');
  try {
    const pieces: Buffer[] = [];
    let length = 0;
    for (;;) {
      const ends = Array.from({ length: Math.ceil((size - length) / PIECE_BYTES) }, (_, at) =>
        Math.min(length + (at + 1) * PIECE_BYTES, size),
      );
      // The last request asks for more than there should be, and tells at once that nothing follows.
      const asked = [...ends, Math.max(size, length) + PIECE_BYTES].map(async (end, at) => {
        const start = ends[at - 1] ?? length;
        return { wanted: end - start, piece: await files.read(file, start, end - start) };
      });
      for (const { wanted, piece } of await Promise.all(asked)) {
        if (piece.length === 0) return Buffer.concat(pieces);
        pieces.push(piece);
        length += piece.length;
        requireSmall(length);
        // After a short answer the later ones don't follow on it, so the rest is asked for again.
        if (piece.length < wanted) break;
      }
    }
  } finally {
    // Whether the file can be closed says nothing about what was read.
    files.close(file).catch(() => {});
  }
}

function requireSmall(size: number): void {
  if (size > MAX_BYTES) throw new Refusal(say('TOO_LARGE_TO_OPEN'));
}
