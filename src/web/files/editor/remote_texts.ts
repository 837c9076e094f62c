import type { ServiceResult } from '../../../types/service_result';
import type { TextEncoding } from '../../../types/text_encoding';

interface RemoteText {
  text: string;
  encoding: TextEncoding;
  /** Saving it would damage the file. */
  readOnly: boolean;
}

/** Whole texts on servers. A session is known by its id. */
export interface RemoteTexts {
  /** In the `chosen` encoding; without one it is found out. */
  read(id: string, path: string, chosen?: TextEncoding): Promise<ServiceResult<RemoteText>>;
  /** Refused with `TEXT_CHANGED` when the file holds none of the `loaded` texts, and with `TEXT_GONE` without one. */
  write(
    id: string,
    path: string,
    text: string,
    encoding: TextEncoding,
    loaded?: string[],
  ): Promise<ServiceResult<unknown>>;
  /** Refused when the name is taken. */
  writeNew(id: string, path: string, text: string, encoding: TextEncoding): Promise<ServiceResult<unknown>>;
  /** The same for every session of one login on one server. */
  serverOf(id: string): Promise<ServiceResult<string>>;
}

/** By the kind of server. */
export const REMOTE_TEXTS = {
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
