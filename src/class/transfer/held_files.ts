import { rm } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import type { FileClient } from '../file_thread/connection';
import type { OpenLocalFile } from '../file_thread/thread_client';
import { leaveBehind } from '../sftp/left_behind';
import type { RemoteFiles } from '../sftp/remote_files';
import { transferTimeout } from './bounded_wait';

/** What a transfer has open on both sides, and the archives that must not stay there. */
export class HeldFiles {
  private localFile: OpenLocalFile | undefined;
  remoteFile: Buffer | undefined;
  localArchive: string | undefined;
  remoteArchive: string | undefined;

  constructor(
    private readonly files: RemoteFiles,
    private readonly client: FileClient,
    private readonly endpoint: string,
  ) {}

  /** In the thread where the server's bytes arrive. */
  async openLocal(path: string, flags: string, rights?: number): Promise<OpenLocalFile> {
    this.localFile = await this.client.call('openLocalFile', [path, flags, rights]);
    return this.localFile;
  }

  /** What the server doesn't confirm stays, for the release to try again. */
  async closeFiles(): Promise<void> {
    await this.closeLocal();
    await this.closeRemote();
  }

  /** Tries everything, and gives the sides on which all of it worked. */
  async release(): Promise<{ local: boolean; remote: boolean }> {
    const localFile = await succeeds(this.closeLocal());
    const remoteFile = await succeeds(this.closeRemote());
    const localArchive = await succeeds(this.removeLocalArchive());
    const remoteArchive = await succeeds(this.removeRemoteArchive());
    return { local: localFile && localArchive, remote: remoteFile && remoteArchive };
  }

  private async closeLocal(): Promise<void> {
    const file = this.localFile;
    this.localFile = undefined;
    if (file) await this.client.call('closeLocalFile', [file.id]);
  }

  private async closeRemote(): Promise<void> {
    if (!this.remoteFile) return;
    await transferTimeout(this.files.close(this.remoteFile));
    this.remoteFile = undefined;
  }

  private async removeLocalArchive(): Promise<void> {
    if (this.localArchive) await rm(systemPath(this.localArchive), { force: true });
  }

  private async removeRemoteArchive(): Promise<void> {
    const archive = this.remoteArchive;
    if (!archive) return;
    try {
      await transferTimeout(this.files.removeIfThere(archive));
    } catch (error) {
      leaveBehind(archive, this.endpoint);
      throw error;
    }
  }
}

const succeeds = (work: Promise<void>) =>
  work.then(
    () => true,
    () => false,
  );
