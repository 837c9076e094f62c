/** Whole remote files: texts for the editor, and pictures. */
import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import { Refusal } from '../../common/errors';
import { CommandError } from '../ssh/command';
import { type DecodedText, decodeText } from '../storage/decode_text';
import { leaveBehind } from './left_behind';
import type { OnServer, OpenServer } from './open_server';
import type { RemoteFiles } from './remote_files';
import { escapePath, requirePath } from './remote_path';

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

export async function readText(onServer: OnServer, path: string): Promise<DecodedText> {
  requirePath(path, '路径不能为空');
  return onServer(async (files) => {
    const found = await files.find(path);
    if (!found) throw new Refusal('文件或目录不存在');
    if (!found.isFile()) throw new Refusal('请选择文件');
    return decodeText(await readWhole(files, path, found.size));
  });
}

/** The text takes the place of the old one within the same file, which keeps its owner, rights and links. */
export async function writeText(onServer: OnServer, path: string, text: string): Promise<void> {
  requirePath(path, '文件路径不能为空');
  await onServer(async (files, server) => {
    const found = await files.find(path);
    if (!found) throw new Refusal('写入的文件不存在');
    if (!found.isFile()) throw new Refusal('路径不是文件');
    await replaceContent(files, server, path, found.size, Buffer.from(text));
  });
}

/** As a data URL. */
export async function readPicture(onServer: OnServer, path: string): Promise<string> {
  requirePath(path, '文件路径不能为空');
  return onServer(async (files) => {
    const found = await files.stat(path);
    if (!found.isFile()) throw new Refusal('只能预览文件');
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
  if (size > MAX_BYTES) throw new Refusal('文件过大，请使用下载功能');
}

/**
 * Puts the file $1 in the place of what is in the file $2, whose size is $3; the new one is $4. Begins with
 * what needs new room, so that a full disk costs nothing of the old text, and cuts off what is left of a
 * longer one last. Under another name nobody tidies the file away while it is copied.
 */
const REPLACE_CONTENT = `exec 2>/dev/null
[ -f "$2" ] && mv "$1" "$1-" || exit 1
trap 'rm "$1-"' EXIT
tail -c +$(($3 + 1)) "$1-" >>"$2" || { dd if=/dev/null of="$2" bs=1 seek="$3"; exit 1; }
dd if="$1-" of="$2" conv=notrunc bs=65536 || exit 1
dd if=/dev/null of="$2" bs=1 seek="$4"`;

/**
 * The text first arrives beside all others' temporary files, and the server copies it over. So the old one
 * stays whole when the line is lost on the way.
 */
async function replaceContent(
  files: RemoteFiles,
  server: OpenServer,
  path: string,
  oldSize: number,
  content: Buffer,
): Promise<void> {
  const arrived = `/tmp/kv-sftp-${randomUUID()}`;
  const paths = [arrived, path].map(escapePath).join(' ');
  try {
    const file = await files.open(arrived, 'create', 0o600);
    try {
      await writePart(files, file, content, 0, content.length);
    } finally {
      await files.close(file);
    }
    const copy = `set -- ${paths} ${oldSize} ${content.length}\n${REPLACE_CONTENT}`;
    await server.run(copy, { isNeverKilled: true });
  } catch (error) {
    // The server may still be at it.
    if (error instanceof CommandError && error.code !== 'COMMAND_NOT_RUN') throw error;
    // Some logins may run no commands. Whatever else speaks against it, this finds out too.
    await replaceDirectly(files, path, content);
  } finally {
    files.removeIfThere(arrived).catch(() => leaveBehind(arrived, server.endpoint));
  }
}

/** In the same order, piece by piece. */
async function replaceDirectly(files: RemoteFiles, path: string, content: Buffer): Promise<void> {
  await files.withFile(path, 'write', async (file) => {
    const oldSize = await files.sizeOf(file);
    try {
      await writePart(files, file, content, oldSize, content.length);
    } catch (error) {
      await files.setSize(file, oldSize);
      throw error;
    }
    await writePart(files, file, content, 0, Math.min(oldSize, content.length));
    // Of a server that tells no sizes every file looks empty.
    if (oldSize === 0 || oldSize > content.length) await files.setSize(file, content.length);
  });
}

async function writePart(
  files: RemoteFiles,
  file: Buffer,
  content: Buffer,
  from: number,
  to: number,
): Promise<void> {
  const starts = Array.from(
    { length: Math.ceil((to - from) / PIECE_BYTES) },
    (_, at) => from + at * PIECE_BYTES,
  );
  await Promise.all(
    starts.map((at) => files.write(file, at, content.subarray(at, Math.min(at + PIECE_BYTES, to)))),
  );
}
