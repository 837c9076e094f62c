import type { ServiceResult } from '../../../types/service_result';

interface RemoteText {
  text: string;
  /** Saving it would damage the file. */
  readOnly: boolean;
}

/** Whole texts on servers. A session is known by its id. */
interface RemoteTexts {
  read(id: string, path: string): Promise<ServiceResult<RemoteText>>;
  write(id: string, path: string, text: string): Promise<ServiceResult<unknown>>;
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
    write: (id, path, text) => window.sftp.writeFile(id, path, text),
  },
  ftp: {
    async read(id, path) {
      const result = await window.ftpOperator.readFileText(id, path);
      return result.ok
        ? { ok: true, data: { text: result.data.content, readOnly: result.data.readOnly === true } }
        : result;
    },
    write: (id, path, text) => window.ftpOperator.writeFileText(id, path, text),
  },
} satisfies Record<string, RemoteTexts>;
