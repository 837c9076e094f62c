import type { ServiceResult } from '../../../types/service_result';
import type { TextEncoding } from '../../../types/text_encoding';

interface RemoteText {
  text: string;
  encoding: TextEncoding;
  /** Saving the text would damage the file. */
  readOnly: boolean;
}

/** Reads and writes whole text files on servers. Each `id` is a session's. */
export interface RemoteTexts {
  /** Reads in the `chosen` encoding. Without one, the encoding is detected. */
  read(id: string, path: string, chosen?: TextEncoding): Promise<ServiceResult<RemoteText>>;
  /**
   * Fails with `TEXT_CHANGED` when the file holds none of the `loaded` texts, and with `TEXT_GONE` when there
   * is no file.
   */
  write(
    id: string,
    path: string,
    text: string,
    encoding: TextEncoding,
    loaded?: string[],
  ): Promise<ServiceResult<unknown>>;
  /** Fails when the name is taken. */
  writeNew(id: string, path: string, text: string, encoding: TextEncoding): Promise<ServiceResult<unknown>>;
  /**
   * Names the server and login of a session. Sessions with the same login on the same server get the same
   * text.
   */
  serverOf(id: string): Promise<ServiceResult<string>>;
}

export const TEXTS_BY_PROTOCOL = {
  sftp: {
    async read(id, path, chosen) {
      const result = await window.sftp.readFile(id, path, chosen);
      if (!result.ok) return result;
      const { data: text, encoding = 'utf-8', readOnly = false } = result;
      return { ok: true, data: { text, encoding, readOnly } };
    },
    write: (id, path, text, encoding, loaded) => window.sftp.writeFile(id, path, text, loaded, encoding),
    writeNew: (id, path, text, encoding) => window.sftp.writeNewFile(id, path, text, encoding),
    serverOf: (id) => window.sftp.serverOf(id),
  },
  ftp: {
    async read(id, path, chosen) {
      const result = await window.ftpOperator.readFileText(id, path, chosen);
      if (!result.ok) return result;
      const { content: text, encoding = 'utf-8', readOnly = false } = result.data;
      return { ok: true, data: { text, encoding, readOnly } };
    },
    write: (id, path, text, encoding, loaded) =>
      window.ftpOperator.writeFileText(id, path, text, loaded, encoding),
    writeNew: (id, path, text, encoding) => window.ftpOperator.createFile(id, path, text, encoding),
    serverOf: (id) => window.ftpOperator.serverOf(id),
  },
} satisfies Record<string, RemoteTexts>;
