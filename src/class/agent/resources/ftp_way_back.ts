/**
 * When the agent replaces a file on an FTP server, it keeps the old content in its own records. A web server
 * would deliver a copy that lies beside the file.
 */
import { type FileInfo, FTPError } from 'basic-ftp';
import { newId } from '../../../common/common';
import { messageOf, Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { FtpCommands } from '../../ftp/commands';
import { inMemory, storeFile } from '../../ftp/store_file';
import { type AgentFileChangeRow, AgentFileChangeStore } from '../records/file_changes';
import { AgentRefusal } from '../refusal';
import { sha256Of } from './file_content';
import type { OperationTarget } from './router';

/**
 * No copy is kept of a longer file. The texts that the agent itself writes on servers are no longer than
 * this.
 */
export const KEPT_BYTES = 1024 * 1024;

interface Replacement {
  path: string;
  bytes: Buffer;
  existing: FileInfo;
  /** The digest of the text that was read. */
  expectedSha256?: string | undefined;
}

/** Replaces a file. Gives the id of the change if it can be taken back. */
export async function replaceKeeping(
  commands: FtpCommands,
  { path, bytes, existing, expectedSha256 }: Replacement,
  { connectionId, runId = '', toolCallId }: OperationTarget,
): Promise<{ changeId?: string }> {
  const old = await readKept(commands, path);
  if (!old && expectedSha256) throw new Refusal(say('AGENT_FTP_TOO_LARGE_TO_KEEP', { max: KEPT_BYTES }));
  if (!old) {
    await storeFile(commands, path, inMemory(bytes), existing);
    return {};
  }
  const store = new AgentFileChangeStore();
  const id = newId();
  const [oldDigest, newDigest] = await Promise.all([sha256Of(old), sha256Of(bytes)]);
  if (expectedSha256 && expectedSha256 !== oldDigest) throw fileChangedSince(path);
  const digests = { expectedSha256: oldDigest, appliedSha256: newDigest };
  const call = { runId, ...(toolCallId && { toolCallId }) };
  const ref = { kind: 'ftp', connectionId } as const;
  const change = await store.createOnSite(call, ref, old, { id, path, place: commands.place, ...digests });
  try {
    await putUnchanged(commands, path, bytes, existing, old);
  } catch (error) {
    const isAsBefore = error instanceof AgentRefusal;
    store.markWriteOutcome(change, isAsBefore ? 'failed' : 'unknown', messageOf(error), oldDigest);
    throw error;
  }
  store.markApplied(change, oldDigest);
  return { changeId: id };
}

/** Puts back what a change has replaced, unless somebody has changed the file since. */
export async function putBack(commands: FtpCommands, change: AgentFileChangeRow): Promise<void> {
  const { path, appliedSha256 } = change;
  const store = new AgentFileChangeStore();
  const old = store.readOldContent(change);
  const existing = await commands.find(path);
  const now = existing && (await readKept(commands, path));
  if (!now) throw fileChangedSince(path);
  if (!now.equals(old)) {
    if ((await sha256Of(now)) !== appliedSha256) throw fileChangedSince(path);
    await putUnchanged(commands, path, old, existing, now);
  }
  store.markRollbackOutcome(change, { runId: '' }, 'rolled_back');
}

/** Replaces a file if it still holds `seen`. Somebody may change it while the new content is on its way. */
const putUnchanged = (
  commands: FtpCommands,
  path: string,
  bytes: Buffer,
  existing: FileInfo,
  seen: Buffer,
): Promise<void> =>
  storeFile(commands, path, inMemory(bytes), existing, {
    async beforeChange() {
      if (!(await readKept(commands, path))?.equals(seen)) throw fileChangedSince(path);
    },
  });

/** The content of a file; undefined if it is too long, or this login may not read it. */
async function readKept(commands: FtpCommands, path: string): Promise<Buffer | undefined> {
  try {
    return (await commands.size(path)) > KEPT_BYTES ? undefined : await commands.read(path, KEPT_BYTES, '');
  } catch (error) {
    if (error instanceof FTPError) return undefined;
    throw error;
  }
}

export const fileChangedSince = (path: string) =>
  new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_FILE_CHANGED_SINCE', { path }));
