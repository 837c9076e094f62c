import { readFile, stat } from 'node:fs/promises';
import { readClipboardFiles } from '../class/clipboard_files';
import { requireHandle } from '../common/common';
import { messageOf } from '../common/errors';
import type { ServiceResult } from '../types/service_result';
import { ServiceBase } from './base';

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
  static async readFile(): Promise<ServiceResult<string>> {
    try {
      const filters = [{ name: '所有文件', extensions: ['*'] }];
      const [path] = await requireHandle('shell').chooseFiles({ title: '选择文件', filters });
      return path === undefined ? Common.ok('取消选择') : await Common.readPathFile(path);
    } catch (error) {
      return Common.err(messageOf(error));
    }
  }

  static async readPathFile(filePath: string): Promise<ServiceResult<string>> {
    try {
      const { size } = await stat(filePath);
      if (size > MAX_TEXT_FILE_BYTES) return Common.err('文件大小超过 2MB 限制');
      return Common.ok(await readFile(filePath, 'utf8'));
    } catch (error) {
      return Common.err(messageOf(error));
    }
  }
}
