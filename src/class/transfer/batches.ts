import { parse, posix } from 'node:path';
import { requireHandle } from '../../common/common';
import { CodedError } from '../../common/errors';
import { nothingChosen } from '../../common/nothing_chosen';
import { say } from '../../common/say';
import { TransferError, transferErrorCode } from '../../common/transfer_error';
import { isRewritten } from '../../local/tree_stamp';
import type { OpenDialog } from '../../shell/types';
import type { TransferConnection } from './connection';
import { assertLive, requireLiveConnection } from './connections';
import type { PreparedTransferBatch } from './execution';
import { newTask } from './new_task';
import {
  inspectSftpTransferTarget,
  prepareSftpTransferBatch,
  requireNoneRefused,
  severalAtOnce,
  validateSftpTransferPaths,
} from './preflight';
import { Preparations } from './preparations';
import type { TransferQueue } from './queue';
import { transferRecord, transferText } from './requests';
import type { TransferSources } from './sources';
import { agreementOn } from './state';
import type {
  DownloadConflictCheck,
  TransferConfirmation,
  TransferConflict,
  TransferDirection,
  TransferTask,
  UploadConflictCheck,
} from './types';

const OPEN_TYPES = { files: 0, folders: 1, both: 2 };

type PreparedItem = PreparedTransferBatch['items'][number];

/** A batch that the person is asked about. */
interface Preparation {
  batch: PreparedTransferBatch;
  connection: TransferConnection;
  direction: TransferDirection;
  /** The person's answer is being carried out. */
  isPending: boolean;
  /** The person's answer that was carried out, as one text. */
  accepted?: string;
}

/** What the page asks for, as it comes from there. */
interface Submission {
  termId: string;
  direction: TransferDirection;
  directory: string;
  paths: string[];
  /** Without a confirmation nothing that exists is replaced; null is a mistake of the page. */
  confirmation: TransferConfirmation | undefined;
}

/** Lets uploads and downloads in: finds out what they would replace, asks the person, and queues them. */
export class TransferBatches {
  private readonly preparations = new Preparations<Preparation>();

  constructor(
    private readonly sources: TransferSources,
    private readonly queue: TransferQueue,
  ) {}

  async chooseUpload(termId: string, remoteDir: string, openType: number): Promise<UploadConflictCheck> {
    transferText(termId, 256);
    const isKnown = openType === OPEN_TYPES.files || openType === OPEN_TYPES.folders;
    if (!isKnown || !posix.isAbsolute(transferText(remoteDir))) {
      throw new TransferError('SFTP_TRANSFER_INVALID');
    }
    requireLiveConnection(termId);
    const folders = openType === OPEN_TYPES.folders;
    const title = folders ? say('CHOOSE_UPLOAD_FOLDER') : say('CHOOSE_UPLOAD_FILE');
    const paths = await choose({ title, folders, several: true });
    if (paths.length === 0) throw nothingChosen();
    return this.checkUpload(termId, remoteDir, paths);
  }

  async checkUpload(termId: string, remoteDir: string, localPaths: string[]): Promise<UploadConflictCheck> {
    const { token, batch } = await this.prepare('upload', termId, remoteDir, localPaths);
    const conflicts = batch.items.map(({ sourcePath, targetPath, conflict, isDirectory }) => ({
      remotePath: targetPath,
      localPath: sourcePath,
      conflict,
      isDirectory,
    }));
    return { remoteDir: batch.directory, token, ...answerOn(conflicts, batch) };
  }

  async chooseDownload(termId: string, remotePaths: string[]): Promise<DownloadConflictCheck> {
    transferText(termId, 256);
    // A request that can't succeed opens no dialog.
    validateSftpTransferPaths('download', parse(process.cwd()).root, remotePaths);
    requireLiveConnection(termId);
    const [directory] = await choose({ title: say('CHOOSE_DOWNLOAD_FOLDER'), folders: true });
    if (directory === undefined) throw nothingChosen();
    return this.checkDownload(termId, directory, remotePaths);
  }

  async checkDownload(
    termId: string,
    localDir: string,
    remotePaths: string[],
  ): Promise<DownloadConflictCheck> {
    const { token, batch } = await this.prepare('download', termId, localDir, remotePaths);
    const conflicts = batch.items.map(({ sourcePath, targetPath, conflict, isDirectory }) => ({
      remotePath: sourcePath,
      localPath: targetPath,
      conflict,
      isDirectory,
    }));
    return { localDir: batch.directory, token, ...answerOn(conflicts, batch) };
  }

  async upload(
    termId: string,
    directory: string,
    paths: string[],
    openType: number,
    confirmation?: TransferConfirmation,
  ): Promise<void> {
    if (!Object.values(OPEN_TYPES).includes(openType)) {
      throw new CodedError(say('UPLOAD_KIND_INVALID'), 'SFTP_TRANSFER_INVALID');
    }
    await this.submit({ termId, direction: 'upload', directory, paths, confirmation });
  }

  async download(
    termId: string,
    directory: string,
    paths: string[],
    confirmation?: TransferConfirmation,
  ): Promise<void> {
    await this.submit({ termId, direction: 'download', directory, paths, confirmation });
  }

  private async prepare(
    direction: TransferDirection,
    termId: string,
    directory: string,
    paths: string[],
  ): Promise<{ token: string; batch: PreparedTransferBatch }> {
    transferText(termId, 256);
    validateSftpTransferPaths(direction, directory, paths);
    const connection = requireLiveConnection(termId);
    const batch = this.withoutTaken(
      await inspectBatch(direction, directory, paths, connection),
      direction,
      connection,
    );
    const preparation = { batch, connection, direction, isPending: false };
    return { token: this.preparations.add(preparation, Buffer.byteLength(JSON.stringify(batch))), batch };
  }

  /**
   * Refuses the files that another transfer is still sending to the same place: a person in a hurry drops
   * some twice.
   */
  private withoutTaken(
    batch: PreparedTransferBatch,
    direction: TransferDirection,
    connection: TransferConnection,
  ): PreparedTransferBatch {
    const source = this.sources.find(connection);
    const isTaken = ({ targetPath }: PreparedItem) => this.queue.isTaken(source, { direction, targetPath });
    const taken = batch.items.filter(isTaken);
    const items = batch.items.filter((item) => !taken.includes(item));
    const busy = taken.map(({ sourcePath: path }) => ({ path, errorCode: 'SFTP_TRANSFER_BUSY' as const }));
    const refused = [...batch.refused, ...busy];
    if (items.length === 0) requireNoneRefused(refused);
    return { ...batch, items, refused };
  }

  private async submit(submission: Submission): Promise<void> {
    const { termId, direction, directory, paths, confirmation } = submission;
    transferText(termId, 256);
    validateSftpTransferPaths(direction, directory, paths);
    const connection = requireLiveConnection(termId);
    // The session stays open for this, also when the page that has answered goes away now.
    const sayDone = connection.startWork();
    try {
      if (confirmation === undefined) {
        const batch = await inspectBatch(direction, directory, paths, connection);
        // Without a question nobody has been told which files can't go.
        requireNoneRefused(batch.refused);
        await this.admit({ batch, connection, direction, isPending: true }, paths, false);
      } else await this.submitConfirmed(submission, connection, confirmation);
    } finally {
      sayDone();
    }
  }

  private async submitConfirmed(
    { termId, direction, directory, paths }: Submission,
    connection: TransferConnection,
    confirmation: unknown,
  ): Promise<void> {
    const { token, allowOverwrite } = parseConfirmation(confirmation);
    const preparation = this.preparations.find(token);
    const isMeant =
      preparation?.connection === connection &&
      preparation.direction === direction &&
      preparation.batch.directory === directory;
    if (!isMeant) throw new TransferError('SFTP_TRANSFER_TARGET_CHANGED');
    const answer = JSON.stringify([termId, direction, directory, paths, allowOverwrite]);
    // The page asks a second time where it hasn't heard that the first answer was carried out.
    if (preparation.accepted === answer) return;
    if (preparation.accepted !== undefined) throw new TransferError('SFTP_TRANSFER_TARGET_CHANGED');
    if (preparation.isPending) throw new TransferError('SFTP_TRANSFER_BUSY');
    preparation.isPending = true;
    try {
      await this.admit(preparation, paths, allowOverwrite);
      preparation.accepted = answer;
    } finally {
      preparation.isPending = false;
    }
  }

  /**
   * Looks at everything once more, then claims, stores and queues it in one go, or nothing of it where
   * nothing can go.
   */
  private async admit(preparation: Preparation, paths: string[], allowOverwrite: boolean): Promise<void> {
    const { batch, connection, direction } = preparation;
    const prepared = new Map(batch.items.map((item) => [item.sourcePath, item]));
    const items = paths.map((path) => {
      const item = prepared.get(path);
      if (!item) throw new TransferError('SFTP_TRANSFER_TARGET_CHANGED');
      if (item.conflict && !allowOverwrite) throw new TransferError('SFTP_TRANSFER_CONFLICT');
      return item;
    });
    const check = (item: PreparedItem, signal?: AbortSignal) =>
      findChanged(direction, item, connection, signal);
    const source = this.sources.ensure(connection);
    const now = Date.now();
    const taskOf = (item: PreparedItem) => ({
      ...newTask(item, direction, source, connection.id, now),
      ...agreementOn(item),
    });
    try {
      const refusals = await severalAtOnce(items, (item) => check(item).then(() => null, transferErrorCode));
      assertLive(connection);
      // One of several files that has changed since the question ends by itself, and the list says why.
      const [refusal] = refusals;
      if (refusal && !refusals.includes(null)) throw new TransferError(refusal);
    } catch (error) {
      if (!connection.ended.aborted) throw error;
      // The line was lost meanwhile. In the list one click sends the files over the next one.
      return this.queue.keepForLater(items.map(taskOf));
    }
    this.queue.admit(
      source,
      items.map((item) => ({
        task: taskOf(item),
        connection,
        allowOverwrite: item.conflict,
        standing: item.standing,
        mayRiskOld: false,
        agreedAt: now,
        checkTarget: (signal) => check(item, signal),
      })),
    );
  }
}

/**
 * Fails once the target is no longer what the person was asked about, or a file that is to be sent has been
 * rewritten. For a folder it gives what has come or changed at the target since, by the paths there.
 */
export async function findChanged(
  direction: TransferDirection,
  item: Pick<PreparedItem, 'sourcePath' | 'targetPath' | 'stamp' | 'standing' | 'source'> &
    Pick<TransferTask, 'leftOut'>,
  connection: TransferConnection,
  signal?: AbortSignal,
): Promise<string[]> {
  const assertCurrent = () => {
    if (signal?.aborted) throw new TransferError('SFTP_TRANSFER_CANCELED');
    assertLive(connection);
  };
  const now = await inspectSftpTransferTarget(direction, item, connection, assertCurrent);
  if (now.stamp !== item.stamp) throw new TransferError('SFTP_TRANSFER_TARGET_CHANGED');
  if (item.source && now.source && isRewritten(item.source, now.source)) {
    throw new TransferError('SFTP_TRANSFER_SOURCE_CHANGED');
  }
  return item.standing && now.standing ? now.standing.newerThan(item.standing) : [];
}

async function inspectBatch(
  direction: TransferDirection,
  directory: string,
  paths: string[],
  connection: TransferConnection,
): Promise<PreparedTransferBatch> {
  const batch = await prepareSftpTransferBatch(direction, directory, paths, connection, () =>
    assertLive(connection),
  );
  assertLive(connection);
  return batch;
}

export function parseConfirmation(input: unknown): TransferConfirmation {
  const { token, allowOverwrite } = transferRecord(input);
  if (typeof allowOverwrite !== 'boolean') throw new TransferError('SFTP_TRANSFER_INVALID');
  return { token: transferText(token, 36), allowOverwrite };
}

function choose(dialog: OpenDialog): Promise<string[]> {
  return requireHandle('shell').chooseFiles({ ...dialog, filters: [{ name: 'all', extensions: ['*'] }] });
}

const answerOn = (conflicts: TransferConflict[], { refused }: PreparedTransferBatch) => ({
  inConflict: conflicts.some(({ conflict }) => conflict),
  conflicts,
  refused,
});
