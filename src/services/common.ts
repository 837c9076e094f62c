import { readFile, stat } from 'node:fs/promises';
import { readClipboardFiles } from '../class/clipboard/files';
import { requireHandle } from '../common/common';
import { Refusal } from '../common/errors';
import type { ServiceResult } from '../types/service_result';
import { answer, ServiceBase } from './base';

const MAX_TEXT_FILE_BYTES = 2 * 1024 * 1024;

/** Files from outside the program: those on the clipboard, and small texts to import. */
export class Common extends ServiceBase {
  static async readClipboardFilePaths(): Promise<ServiceResult<string[]>> {
    try {
      const { clipboard, facts } = requireHandle('shell');
      return Common.ok(await readClipboardFiles(clipboard, facts.platform));
    } catch {
      // Whatever the desktop said is no help to the user.
      return Common.err('读取本地文件剪贴板失败');
    }
  }

  /** Not choosing is an answer too, not a failure. */
  static readFile(): Promise<ServiceResult<string>> {
    return answer(async () => {
      const filters = [{ name: '所有文件', extensions: ['*'] }];
      const [path] = await requireHandle('shell').chooseFiles({ title: '选择文件', filters });
      return path === undefined ? '取消选择' : readSmallText(path);
    });
  }

  static readPathFile(filePath: string): Promise<ServiceResult<string>> {
    return answer(() => readSmallText(filePath));
  }
}

async function readSmallText(path: string): Promise<string> {
  const { size } = await stat(path);
  if (size > MAX_TEXT_FILE_BYTES) throw new Refusal('文件大小超过 2MB 限制');
  return readFile(path, 'utf8');
}
