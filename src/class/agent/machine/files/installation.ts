import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { sha256 } from '../../../../common/digest';
import { LocalError } from '../../../../local/local_error';
import { localFileErrorCode } from '../../../../local/path';
import type { LocalErrorCode } from '../../../../types/local_error_code';
import type { LocalPlatform } from '../../../../types/local_profile';
import type { LocalFileReceipt, LocalTextInstallReceipt } from '../../../../types/local_text_replacement';
import { BesideText } from '../../../local_file/beside_text';
import { replaceLocalTextFile } from '../../../local_file/text_replacement';
import { BoundNode } from './bound_node';
import type { RunningCall } from './file_work';
import { readWhole } from './reading';
import type { DoneChange, FailedChange } from './recorded_change';

export interface Installation {
  /** What was looked at: a file that gets new content, or a name that has nothing yet. */
  node: BoundNode;
  /** Digest of the old content; empty for a new file. */
  oldDigest: string;
  content: Buffer;
  /** Path of a new file beside it that receives the old content; null when none is kept. */
  backup: string | null;
}

/** Describes the old file when there is none. */
const NOTHING = { inode: '', modifiedNs: '', changedNs: '', mode: '', size: '0' };

/** Puts the content in place whole or not at all, and only over the very file that was looked at. */
async function install(
  { node, oldDigest, content, backup }: Installation,
  signal: AbortSignal,
): Promise<LocalTextInstallReceipt> {
  const { path, parentPath, parent, info } = node;
  const temporary = join(parentPath, `.kv-agent-${randomUUID()}.tmp`);
  const folder = { device: String(parent.dev), inode: String(parent.ino) };
  const old = info ? node.identity : NOTHING;
  const request = {
    ...old,
    target: path,
    temporary,
    create: info === null,
    digest: oldDigest,
    nextDigest: sha256(content),
    size: Number(old.size),
    parentDevice: folder.device,
    parentInode: folder.inode,
    agentStage: { root: parentPath, ...folder, contentBase64: content.toString('base64'), backup },
  };
  using beside = new BesideText(temporary);
  try {
    const receipt = await replaceLocalTextFile(request, process.platform as LocalPlatform, signal);
    beside.forget();
    if (!receipt) throw outcomeUnknown();
    return receipt;
  } catch (error) {
    // The old text may lie under the temporary name now.
    if (error instanceof LocalError && error.code === 'LOCAL_OPERATION_OUTCOME_UNKNOWN') beside.keepFor(path);
    else beside.forget();
    throw error;
  }
}

export interface Installed extends DoneChange {
  file: BoundNode;
  /** The copy of the old content. */
  copy: BoundNode | null;
}

/** `unchanged` lists the error codes of a replacement that left the file as it was. */
export async function carryOut(
  installation: Installation,
  unchanged: readonly LocalErrorCode[],
  { check, signal }: Pick<RunningCall, 'check' | 'signal'>,
): Promise<Installed | FailedChange> {
  const { node, content, oldDigest, backup } = installation;
  const failed = (error: unknown): FailedChange => ({
    status: signal.aborted ? 'cancelled' : 'failed',
    error,
  });
  try {
    await check();
  } catch (error) {
    return failed(error);
  }
  try {
    const receipt = await install(installation, signal);
    const file = await confirm(node.path, sha256(content), receipt.installed);
    const copy = backup ? await confirm(backup, oldDigest, receipt.backup) : null;
    const { version } = file;
    return {
      status: 'done',
      file,
      copy,
      facts: { version, backupVersion: copy?.version },
      told: { version },
    };
  } catch (error) {
    const code = localFileErrorCode(error);
    if (unchanged.includes(code)) return failed(error);
    // The system refused, for example because something is mounted on the file.
    const isAnswered = code !== 'LOCAL_OPERATION_OUTCOME_UNKNOWN' && !signal.aborted;
    if (isAnswered && (await isAsBefore(installation))) return failed(error);
    // The copy is deleted together with the record of the change, which therefore has to know its version.
    const backupVersion = backup ? await versionOfBackup(backup) : undefined;
    return { status: 'unknown', error, facts: { backupVersion } };
  }
}

/** How a change ended is looked at even after the call was stopped. */
const UNSTOPPED = new AbortController().signal;

/** Whether a change has had no effect: the very file that was looked at is still there, with its content. */
async function isAsBefore({ node, oldDigest, backup }: Installation): Promise<boolean> {
  try {
    const now = await BoundNode.look(node.path, UNSTOPPED);
    if (now.version !== node.version || (backup && (await versionOfBackup(backup)))) return false;
    return node.info === null || (await readWhole(now, UNSTOPPED)).sha256 === oldDigest;
  } catch {
    return false;
  }
}

/** Gives the file at the path. Fails unless it has the content and is the one that the receipt names. */
async function confirm(path: string, digest: string, receipt: LocalFileReceipt | null): Promise<BoundNode> {
  try {
    const node = await BoundNode.look(path, UNSTOPPED);
    if (!receipt || !isReceiptOf(node.present, receipt)) throw outcomeUnknown();
    if ((await readWhole(node, UNSTOPPED)).sha256 !== digest) throw outcomeUnknown();
    return node;
  } catch {
    throw outcomeUnknown();
  }
}

/** Version of the copy, even of one that is half written. Only this program gives a file such a name. */
async function versionOfBackup(path: string): Promise<string | undefined> {
  const copy = await BoundNode.look(path, UNSTOPPED).catch(() => null);
  return copy?.info ? copy.version : undefined;
}

const isReceiptOf = (
  { dev, ino, mtimeNs, ctimeNs, size }: BoundNode['parent'],
  receipt: LocalFileReceipt,
): boolean =>
  [dev, ino, mtimeNs, ctimeNs, size].join() ===
  [receipt.device, receipt.inode, receipt.modifiedNs, receipt.changedNs, receipt.size].join();

const outcomeUnknown = () => new LocalError('LOCAL_OPERATION_OUTCOME_UNKNOWN');
