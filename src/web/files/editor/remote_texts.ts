import type { ServiceResult } from '../../../types/service_result';

interface RemoteText {
  text: string;
  /** Saving it would damage the file. */
  readOnly: boolean;
}

/** Whole texts on servers. A session is known by its id. */
export interface RemoteTexts {
  read(id: string, path: string): Promise<ServiceResult<RemoteText>>;
  /** Refused with `TEXT_CHANGED` when the file holds none of the `loaded` texts, and with `TEXT_GONE` without one. */
  write(id: string, path: string, text: string, loaded?: string[]): Promise<ServiceResult<unknown>>;
  /** Refused when the name is taken. */
  writeNew(id: string, path: string, text: string): Promise<ServiceResult<unknown>>;
  /** The same for every session of one login on one server. */
  serverOf(id: string): Promise<ServiceResult<string>>;
}

/** By the kind of server. */
export const REMOTE_TEXTS = {
  sftp: {
    async read(id, path) {
      const result = await window.sftp.readFile(id, path);
      return result.ok
        ? { ok: true, data: { text: result.data, readOnly: result.readOnly === true } }
        : result;
    },
    write: (id, path, text, loaded) => window.sftp.writeFile(id, path, text, loaded),
    writeNew: (id, path, text) => window.sftp.writeNewFile(id, path, text),
    serverOf: (id) => window.sftp.serverOf(id),
  },
  ftp: {
    async read(id, path) {
      const result = await window.ftpOperator.readFileText(id, path);
      return result.ok
        ? { ok: true, data: { text: result.data.content, readOnly: result.data.readOnly === true } }
        : result;
    },
    write: (id, path, text, loaded) => window.ftpOperator.writeFileText(id, path, text, loaded),
    writeNew: (id, path, text) => window.ftpOperator.createFile(id, path, text),
    serverOf: (id) => window.ftpOperator.serverOf(id),
  },
} satisfies Record<string, RemoteTexts>;
