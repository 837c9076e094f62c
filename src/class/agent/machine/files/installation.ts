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
  /** Of the old content. */
  oldDigest: string;
  content: Buffer;
  /** A new file beside it for the old content. */
  backup: string | null;
}

/** What is expected of the old file where there is none. */
const NOTHING = { inode: '', modifiedNs: '', changedNs: '', mode: '', size: '0' };

/** Whole or not at all, and only in the place of the very file that was looked at. */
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
    // The old text may have this name now.
    if (error instanceof LocalError && error.code === 'LOCAL_OPERATION_OUTCOME_UNKNOWN') beside.keepFor(path);
    else beside.forget();
    throw error;
  }
}

export interface Installed extends DoneChange {
  file: BoundNode;
  /** Of the old content. */
  copy: BoundNode | null;
}

/** `unchanged` are the codes of a replacement that has left the file as it was. */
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
    // The system has said no, as to a file that something is mounted on.
    const isAnswered = code !== 'LOCAL_OPERATION_OUTCOME_UNKNOWN' && !signal.aborted;
    if (isAnswered && (await isAsBefore(installation))) return failed(error);
    // The copy goes with the record, and so has to be known again.
    const backupVersion = backup ? await versionOfBackup(backup) : undefined;
    return { status: 'unknown', error, facts: { backupVersion } };
  }
}

/** Whoever wants to know how a change went hears it, whatever has been stopped meanwhile. */
const UNSTOPPED = new AbortController().signal;

/** Whether nothing has become of a change: the very file that was looked at is there, with its content. */
async function isAsBefore({ node, oldDigest, backup }: Installation): Promise<boolean> {
  try {
    const now = await BoundNode.look(node.path, UNSTOPPED);
    if (now.version !== node.version || (backup && (await versionOfBackup(backup)))) return false;
    return node.info === null || (await readWhole(now, UNSTOPPED)).sha256 === oldDigest;
  } catch {
    return false;
  }
}

/** The file at the path, when it has the content and is the one that the receipt names. */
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

/** Of whatever has become of it, were it a half. Nobody else gives a file such a name. */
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
