import { CodedError } from '../../common/errors';

const FAILURES = {
  FILE_EXISTS: '目标文件已存在',
  /** A folder or a device has the name. */
  NO_FILE: '目标路径不是普通文件',
  /** The copy beside the old file arrived with another size. */
  FILE_NOT_STORED: '服务器未能完整保存文件，原文件未更改',
  FILE_NO_SPACE: '服务器磁盘空间不足',
  /** There is room for the new content only in the place of the old one. */
  FILE_NO_ROOM_BESIDE: '服务器空间不足以同时保存新旧两份文件',
  FILE_INCOMPLETE: '服务器上的文件不完整',
};

export type PutErrorCode = keyof typeof FAILURES;

export class PutError extends CodedError<PutErrorCode> {
  constructor(code: PutErrorCode, options?: ErrorOptions) {
    super(FAILURES[code], code, options);
  }
}
