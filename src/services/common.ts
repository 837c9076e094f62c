import { markOfClipboardFiles, readClipboardFiles } from '../class/clipboard/files';
import { readSmallText } from '../class/storage/small_text';
import { requireHandle } from '../common/common';
import { CodedError } from '../common/errors';
import { say } from '../common/say';
import type { ServiceResult } from '../types/service_result';
import { answer, ServiceBase } from './base';

/** Reads files from outside of the program: those on the clipboard, and small texts to import. */
export class Common extends ServiceBase {
  static async readClipboardFilePaths(): Promise<ServiceResult<string[]>> {
    try {
      const { clipboard, facts } = requireHandle('shell');
      return Common.ok(await readClipboardFiles(clipboard, facts.platform));
    } catch (error) {
      if (error instanceof CodedError) return Common.err(error.message, error.code);
      // The desktop's own error text wouldn't help the person.
      return Common.err(say('CLIPBOARD_UNREADABLE'));
    }
  }

  /** A mark that changes when other files are copied to the desktop's clipboard; empty if there are none. */
  static clipboardFilesMark(): Promise<ServiceResult<string>> {
    return answer(() => {
      const { clipboard, facts } = requireHandle('shell');
      return markOfClipboardFiles(clipboard, facts.platform);
    });
  }

  /** If the person chooses no file, that is a result, and no error. */
  static readFile(): Promise<ServiceResult<string>> {
    return answer(async () => {
      const filters = [{ name: say('ALL_FILES'), extensions: ['*'] }];
      const [path] = await requireHandle('shell').chooseFiles({ title: say('CHOOSE_FILE'), filters });
      return path === undefined ? say('NOTHING_CHOSEN') : readSmallText(path);
    });
  }

  static readPathFile(filePath: string): Promise<ServiceResult<string>> {
    return answer(() => readSmallText(filePath));
  }
}
