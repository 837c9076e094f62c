import { type BigIntStats, constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { systemPath } from '../../../common/byte_names';
import { sha256 } from '../../../common/digest';
import { isWriteProtected } from '../../../common/file_rights';
import { LocalError } from '../../../local/local_error';
import { inspectLocalPreviewFormat } from '../../../local/preview_format';
import { isLongTextPlain } from '../../../local/text_decoding';
import type { LocalPlatform } from '../../../types/local_profile';
import type { TextEncoding } from '../../../types/text_encoding';
import { decodeText } from '../../storage/encoded_text';
import { supportsLocalFileRename } from '../native_changes';
import { OpenFile } from '../open_file';
import { lineEndingOf, MAX_TEXT_BYTES, type TextForm } from './text_form';

/** This much of a file's beginning is enough to tell a picture or a document from a text. */
const HEAD_BYTES = 256 * 1024;

/** One state of a text file. Any change to the file, or to where its path leads, makes another one. */
export interface TextVersion {
  path: string;
  /** The path after following all links. */
  realPath: string;
  /** The state of the folder that holds the file. */
  parent: BigIntStats;
  info: BigIntStats;
  /** SHA-256 of the content, which the page uses as the version. It stays the same when the file is moved. */
  digest: string;
  /** SHA-256 of everything that makes up this state. */
  state: string;
}

export interface ReadText {
  version: TextVersion;
  text: string;
  form: TextForm;
  readOnly: boolean;
}

/** Reads a file that can be edited without a loss; any other file is refused. */
export async function readTextFile(
  path: string,
  signal: AbortSignal,
  chosen?: TextEncoding,
): Promise<ReadText> {
  // Asked before the file is read, since the first start of the helper takes longer than reading most files.
  const canReplace = supportsLocalFileRename(process.platform as LocalPlatform);
  const { version, bytes } = await readVersion(path, signal);
  if (!isTextFile(bytes, path)) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
  const { text: content, encoding, readOnly: isDamaged } = await decodeText(bytes, chosen);
  if (!(await isLongTextPlain(content))) throw new LocalError('LOCAL_TEXT_ENCODING_UNSUPPORTED');
  const bom = content.startsWith('\ufeff');
  const text = bom ? content.slice(1) : content;
  const form = { encoding, bom, isDamaged, lineEnding: lineEndingOf(text) };
  const readOnly = !(await canReplace) || !(await isWritable(version, form));
  return { version, text, form, readOnly };
}

/** Whether a file with this content and name is shown as text. */
export const isTextFile = (bytes: Buffer, path: string) =>
  inspectLocalPreviewFormat(bytes.subarray(0, HEAD_BYTES), path).kind === 'text';

export async function readVersion(
  path: string,
  signal: AbortSignal,
): Promise<{ version: TextVersion; bytes: Buffer }> {
  const file = await OpenFile.open(path, signal);
  try {
    const { realPath, info } = file;
    if (info.size > MAX_TEXT_BYTES) throw new LocalError('LOCAL_TEXT_TOO_LARGE');
    const parent = await stat(systemPath(dirname(realPath)), { bigint: true });
    const bytes = await file.read(0, Number(info.size), signal);
    await file.requireUnchanged();
    signal.throwIfAborted();
    const digest = sha256(bytes);
    const { dev, ino, size, mtimeNs, ctimeNs, mode, uid, gid } = info;
    const state = sha256([realPath, dev, ino, size, mtimeNs, ctimeNs, mode, uid, gid, digest].join(':'));
    return { version: { path, realPath, parent, info, digest, state }, bytes };
  } finally {
    await file.close();
  }
}

/** Whether a save could replace the file by a new one that differs in nothing but the text. */
export async function isWritable(
  { realPath, info }: TextVersion,
  { lineEnding, isDamaged }: TextForm,
): Promise<boolean> {
  // If the file has other names, they would keep the old text.
  if (info.nlink !== 1n || isWriteProtected(info) || lineEnding === 'mixed' || isDamaged) return false;
  try {
    await access(systemPath(realPath), constants.W_OK);
    await access(systemPath(dirname(realPath)), constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
