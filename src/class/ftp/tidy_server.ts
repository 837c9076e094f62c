import { tidyUp } from '../storage/files_beside';
import type { FtpClient } from './client';
import { finishContent, removeFile } from './store_file';

/** Belongs at the beginning of every connection: removes or brings to its end what an earlier one has left. */
export function tidyServer(client: FtpClient): Promise<void> {
  return tidyUp(client.place, {
    exists: (path) => client.inTurn((commands) => commands.exists(path)),
    remove: (path) => client.inTurn((commands) => removeFile(commands, path)),
    rename: (path, newPath) => client.inTurn((commands) => commands.rename(path, newPath)),
    finish: (content) => client.inTurn((commands) => finishContent(commands, content)),
  });
}
