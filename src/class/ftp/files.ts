/** What the page does to the files of a session. */
import { posix } from 'node:path';
import { messageOf, Refusal } from '../../common/errors';
import type { FtpEntry, FtpText } from '../../types/ftp_session';
import { requirePath } from '../sftp/remote_path';
import { decodeText } from '../storage/decode_text';
import { changedText, requireLoaded } from '../storage/loaded_text';
import { listEntries } from './listing';
import { ftpSessions } from './sessions';
import { findListed, inMemory, storeFile } from './store_file';

/** What is larger is held in no memory. */
const MAX_BYTES = 4 * 1024 * 1024;

const PICTURES: Record<string, string> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.gif': 'image/gif',
};

/** Whatever the login directory is, the page counts from the root. */
export const fromRoot = (path: string) => (path.startsWith('/') ? path : `/${path}`);

export async function listFtp(ftpId: string, path: string): Promise<FtpEntry[]> {
  return listEntries(ftpSessions().get(ftpId), path && fromRoot(path));
}

export async function readFtpText(ftpId: string, path: string): Promise<FtpText> {
  const { text, readOnly } = decodeText(await readWhole(ftpId, path));
  return readOnly ? { content: text, readOnly } : { content: text };
}

export async function previewFtpImage(ftpId: string, path: string): Promise<{ base64: string }> {
  const bytes = await readWhole(ftpId, path);
  const type = PICTURES[posix.extname(path).toLowerCase()] ?? 'application/octet-stream';
  return { base64: `data:${type};base64,${bytes.toString('base64')}` };
}

function readWhole(ftpId: string, path: string): Promise<Buffer> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, '打开的文件路径不能为空');
  return session.inTurn((commands) => commands.read(fromRoot(path), MAX_BYTES, '文件过大，请使用下载功能'));
}

/** Into a file that holds one of the `loaded` texts, where they are given. */
export async function writeFtpText(
  ftpId: string,
  path: string,
  text: string,
  loaded?: string[],
): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, '保存路径不能为空');
  const target = fromRoot(path);
  const content = Buffer.from(text);
  await session.inTurn(async (commands) => {
    const existing = (await findListed(commands, target)) ?? (await commands.findUnlisted(target));
    if (loaded && !existing) throw changedText();
    const beforeChange = async () => {
      if (!loaded) return;
      if ((await commands.size(target)) > MAX_BYTES) throw changedText();
      requireLoaded(await commands.read(target, MAX_BYTES, '文件过大，请使用下载功能'), loaded);
    };
    await storeFile(commands, target, inMemory(content), existing, { beforeChange });
  });
}

export async function createFtpFile(ftpId: string, path: string, text: string): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, '路径不能为空');
  const target = fromRoot(path);
  const content = Buffer.from(text);
  await session.inTurn(async (commands) => {
    if (await commands.exists(target)) throw new Refusal(`${posix.basename(target)} 已存在`);
    await storeFile(commands, target, inMemory(content), undefined);
  });
}

export async function createFtpDirectory(ftpId: string, path: string): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, '路径不能为空');
  await session.inTurn((commands) => commands.makeDirectory(fromRoot(path)));
}

export async function deleteFtp(ftpId: string, path: string, isDir: boolean): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, '路径不能为空');
  const target = fromRoot(path);
  await named(isDir ? '目录删除失败' : '文件删除失败', () =>
    session.inTurn(async (commands) => {
      if (isDir) await commands.removeDirectory(target);
      else await commands.send(`DELE ${target}`);
    }),
  );
}

/** Many servers would replace a file that has the new name, and report success. */
export async function renameFtp(ftpId: string, oldPath: string, newPath: string): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(oldPath, '旧路径不能为空');
  requirePath(newPath, '新路径不能为空');
  const [source, target] = [fromRoot(oldPath), fromRoot(newPath)];
  // Where case makes no difference, the new name leads to the file itself.
  const isSameName = source.toLowerCase() === target.toLowerCase();
  await named('重命名失败', () =>
    session.inTurn(async (commands) => {
      const isTaken = isSameName ? await commands.find(target) : await commands.exists(target);
      if (isTaken) throw new Refusal(`${posix.basename(target)} 已存在`);
      await commands.rename(source, target);
    }),
  );
}

export async function changeFtpMode(ftpId: string, path: string, mode: string): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, '路径不能为空');
  await named('修改权限失败', () =>
    session.inTurn((commands) => commands.send(`SITE CHMOD ${mode} ${fromRoot(path)}`)),
  );
}

async function named(failure: string, work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    throw error instanceof Refusal ? new Refusal(`${failure}: ${messageOf(error)}`) : error;
  }
}
