/** Whole remote files: texts for the editor, and pictures. */
import { posix } from 'node:path';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { TextEncoding } from '../../types/text_encoding';
import type { OnServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import { type DecodedText, decodeText, encodeText } from '../storage/encoded_text';
import { changedText, goneText, requireLoaded } from '../storage/loaded_text';
import { contentOf, putFile } from './put_file';
import { requirePath } from './remote_path';

/** What is larger doesn't belong in an editor, and would have to fit into memory several times. */
const MAX_BYTES = 4 * 1024 * 1024;
/** Many servers take no more at once; with all of a file's pieces on their way the distance doesn't count. */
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

/** Into a file that exists, and that holds one of the `loaded` texts where they are given. */
export async function writeText(
  onServer: OnServer,
  path: string,
  text: string,
  loaded?: string[],
  encoding?: TextEncoding,
): Promise<void> {
  requirePath(path, say('FILE_PATH_MISSING'));
  await onServer(async (files, server) => {
    const bytes = await encodeText(text, encoding);
    const found = await files.find(path);
    if (!found) throw goneText();
    if (!found.isFile()) throw new Refusal(say('NOT_A_FILE'));
    if (loaded) {
      if (found.size > MAX_BYTES) throw changedText();
      await requireLoaded(await readWhole(files, path, found.size), loaded, encoding);
    }
    const beforeChange = async () => {
      if (!loaded) return;
      const { size, mtime } = await files.stat(path);
      if (size !== found.size || mtime !== found.mtime) throw changedText();
    };
    await putFile(files, server, path, contentOf(files, bytes), {
      overwrite: true,
      beforeChange,
    });
  });
}

/** A name that is taken is refused. */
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

/** As a data URL. */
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

/** The size is what to expect: files of the system say 0 and hold something, and others grow. */
async function readWhole(files: RemoteFiles, path: string, size: number): Promise<Buffer> {
  requireSmall(size);
  return files.withFile(path, 'read', async (file) => {
    const pieces: Buffer[] = [];
    let length = 0;
    for (;;) {
      const count = Math.max(1, Math.ceil((size - length) / PIECE_BYTES));
      const asked = Array.from({ length: count }, (_, at) =>
        files.read(file, length + at * PIECE_BYTES, PIECE_BYTES),
      );
      for (const piece of await Promise.all(asked)) {
        if (piece.length === 0) return Buffer.concat(pieces);
        pieces.push(piece);
        length += piece.length;
        requireSmall(length);
        // What was asked for behind a short answer doesn't follow on it.
        if (piece.length < PIECE_BYTES) break;
      }
    }
  });
}

function requireSmall(size: number): void {
  if (size > MAX_BYTES) throw new Refusal(say('TOO_LARGE_TO_OPEN'));
}
