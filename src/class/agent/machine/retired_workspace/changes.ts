import { join } from 'node:path';
import { isSha256, sha256 } from '../../../../common/digest';
import { localFilePathKey } from '../../../../local/path';
import { isPlainRecord } from '../../../../rules/records';
import type { AgentFileChangeStatus } from '../../../../types/agent_file_change';
import type { LocalErrorCode } from '../../../../types/local_error_code';
import { parseJson } from '../../../parse_json';
import { type AgentFileChangeRow, AgentFileChangeStore } from '../../records/file_changes';
import { decodeWhole } from '../../resources/file_text';
import type { BoundNode } from '../files/bound_node';
import { carryOut, type Installation, type Installed } from '../files/installation';
import { unlessLost } from '../files/recorded_change';
import { rollbackRequest, writeRequest } from '../files/requests';
import { CallPlaces, type LocalAgentCall, requireCall } from './calls';
import { LocalAgentError, type LocalAgentErrorCode, localAgentErrorCode, orRefuse } from './errors';
import { LocalAgentFiles, MAX_WHOLE_BYTES } from './files';
import type { LocalAgentWorkspaces } from './workspaces';

const LIMIT_MS = 30_000;
/** One limit for the whole program, whoever makes the changes. */
const changing = new CallPlaces(4);

/** Error codes of a replacement that left the file as it was. */
const UNWRITTEN: readonly LocalErrorCode[] = [
  'LOCAL_FILE_CHANGED',
  'LOCAL_FILE_READ_ONLY',
  'LOCAL_FILE_PERMISSION_DENIED',
  'LOCAL_FILE_EXISTS',
];
const UNRESTORED: readonly LocalErrorCode[] = ['LOCAL_FILE_CHANGED', 'LOCAL_FILE_READ_ONLY'];

export interface WorkspaceWrite {
  path: string;
  /** Digest of what the file holds now. */
  expectedSha256: string;
  content: string;
}

interface ChangeFailure {
  /** `failed` means that the file is as it was. */
  status: 'failed' | 'unknown';
  code: LocalAgentErrorCode;
}
type ChangeResult<Done> = { changeId: string; path: string } & (Done | ChangeFailure);

export type WriteResult = ChangeResult<{
  status: 'applied';
  originalSha256?: string;
  appliedSha256?: string;
}>;
export type RollbackResult = ChangeResult<{ status: 'rolled_back'; restoredSha256?: string }>;

const UNKNOWN: ChangeFailure = { status: 'unknown', code: 'LOCAL_OPERATION_OUTCOME_UNKNOWN' };

/** What the record of a change holds besides its own columns. */
interface Facts {
  schemaVersion: 1;
  /** Digest of what was asked for. */
  intent: string;
  /** Versions of the file and of the copy of its old content, after the change. */
  version?: string;
  backupVersion?: string;
}

/** Replaces whole texts in the authorised folder, each call once, and takes such a change back. */
export class LocalAgentChanges {
  private readonly files: LocalAgentFiles;

  constructor(
    private readonly workspaces: LocalAgentWorkspaces,
    private readonly store = new AgentFileChangeStore(),
  ) {
    this.files = new LocalAgentFiles(workspaces);
  }

  async write(
    id: string,
    call: LocalAgentCall,
    { path, ...input }: WorkspaceWrite,
    signal: AbortSignal,
  ): Promise<WriteResult> {
    requireCall(call);
    const { content, expectedSha256 } = orRefuse('LOCAL_REQUEST_INVALID', () => writeRequest.read(input));
    if (Buffer.byteLength(content) > MAX_WHOLE_BYTES) throw new LocalAgentError('LOCAL_REQUEST_INVALID');
    const appliedSha256 = sha256(content);
    const intent = sha256(JSON.stringify([id, path, expectedSha256, appliedSha256]));
    const changeId = sha256(JSON.stringify([id, call.runId, call.toolCallId])).slice(0, 48);
    return this.change(id, path, signal, async (until) => {
      const known = this.store.getLocalChange(changeId, id);
      if (known) return replay(known, intent);

      const { node, bytes, sha256: found } = await this.files.snapshot(id, path, until);
      if (found !== expectedSha256) throw new LocalAgentError('LOCAL_FILE_CHANGED');
      if ((await decodeWhole(bytes))?.encoding !== 'utf-8')
        throw new LocalAgentError('LOCAL_TEXT_ENCODING_UNSUPPORTED');
      const backup = join(node.parentPath, `.kv-agent-${changeId}.backup`);
      const facts: Facts = { schemaVersion: 1, intent };
      const row = await this.store.create(
        { runId: call.runId, toolCallId: call.toolCallId, terminalId: id },
        {
          ...{ id: changeId, path, backupPath: backup, validator: 'none' },
          ...{ expectedSha256, appliedSha256, localMetadata: JSON.stringify(facts) },
        },
      );

      const installation = { node, oldDigest: found, content: Buffer.from(content), backup };
      const end = await this.install(id, installation, UNWRITTEN, until);
      const result = settle(
        end,
        (installed) => {
          const localMetadata = JSON.stringify({ ...facts, ...versionsOf(installed) });
          this.store.markApplied({ ...row, localMetadata }, found);
          return { status: 'applied' as const, originalSha256: found, appliedSha256 };
        },
        ({ status, code }) => this.store.markWriteOutcome(row, status, code),
      );
      return { changeId, path, ...result };
    });
  }

  async rollback(
    id: string,
    call: LocalAgentCall,
    changeId: string,
    signal: AbortSignal,
  ): Promise<RollbackResult> {
    requireCall(call);
    orRefuse('LOCAL_REQUEST_INVALID', () => rollbackRequest.read({ changeId }));
    this.workspaces.requireRoot(id);
    const { path } = this.requireChange(changeId, id);
    return this.change(id, path, signal, async (until) => {
      // Read again, now that no other call can change the file.
      const row = this.requireChange(changeId, id);
      const { runId, toolCallId } = call;
      const isOwn = row.rollbackRunId === runId && row.rollbackToolCallId === toolCallId;
      if (row.status === 'rolled_back' && isOwn) return { status: 'rolled_back', changeId, path };
      if (row.status !== 'applied' && row.status !== 'rollback_failed')
        throw new LocalAgentError('LOCAL_REQUEST_CONFLICT');
      const { version, backupVersion } = readFacts(row);
      if (!version || !backupVersion) throw new LocalAgentError('LOCAL_OPERATION_OUTCOME_UNKNOWN');
      const file = await this.files.snapshot(id, path, until);
      const copy = await this.files.snapshot(id, row.backupPath, until);
      const isUntouched =
        file.sha256 === row.appliedSha256 &&
        copy.sha256 === row.originalSha256 &&
        versionOf(file.node) === version &&
        versionOf(copy.node) === backupVersion;
      if (!isUntouched) throw new LocalAgentError('LOCAL_FILE_CHANGED');
      this.assertAllowed(id, until);

      const mark = (status: AgentFileChangeStatus, code?: string) =>
        this.store.markRollbackOutcome(row, { runId, toolCallId }, status, code);
      // Written first: if the program ends during the change, nobody knows its outcome.
      mark('rollback_unknown');
      const installation = { node: file.node, oldDigest: file.sha256, content: copy.bytes, backup: null };
      const end = await this.install(id, installation, UNRESTORED, until);
      const result = settle(
        end,
        () => {
          mark('rolled_back');
          return { status: 'rolled_back' as const, restoredSha256: copy.sha256 };
        },
        ({ status, code }) => mark(`rollback_${status}`, code),
      );
      return { changeId, path, ...result };
    });
  }

  /** One file is changed by one call at a time. */
  private async change<T>(
    id: string,
    path: string,
    signal: AbortSignal,
    work: (until: AbortSignal) => Promise<T>,
  ): Promise<T> {
    this.assertAllowed(id, signal);
    const key = JSON.stringify([id, localFilePathKey(path, this.workspaces.platform)]);
    return changing.hold(() => this.workspaces.whileAuthorized(id, signal, LIMIT_MS, work), key);
  }

  private assertAllowed(id: string, signal: AbortSignal): void {
    this.workspaces.requireRoot(id);
    if (signal.aborted) throw new LocalAgentError('LOCAL_OPERATION_CANCELED');
  }

  private async install(
    id: string,
    installation: Installation,
    unchanged: readonly LocalErrorCode[],
    signal: AbortSignal,
  ): Promise<Installed | ChangeFailure> {
    const check = async () => this.assertAllowed(id, signal);
    const end = await carryOut(installation, unchanged, { check, signal });
    if (end.status !== 'done')
      return {
        status: end.status === 'unknown' ? 'unknown' : 'failed',
        code: localAgentErrorCode(end.error),
      };
    // No success is reported after a cancel, or once the permission was taken away.
    return signal.aborted ? { status: 'unknown', code: 'LOCAL_OPERATION_CANCELED' } : end;
  }

  private requireChange(changeId: string, id: string): AgentFileChangeRow {
    const row = this.store.getLocalChange(changeId, id);
    if (!row) throw new LocalAgentError('LOCAL_FILE_NOT_FOUND');
    return row;
  }
}

/** The result of a call that was carried out before. The file isn't touched again. */
function replay(row: AgentFileChangeRow, intent: string): WriteResult {
  if (readFacts(row).intent !== intent) throw new LocalAgentError('LOCAL_REQUEST_CONFLICT');
  const { id: changeId, path } = row;
  return { changeId, path, ...(row.status === 'applied' ? { status: row.status } : UNKNOWN) };
}

/** When the outcome can't be recorded, it is reported as unknown, whatever has happened to the file. */
function settle<Done>(
  end: Installed | ChangeFailure,
  markDone: (installed: Installed) => Done,
  markFailure: (failure: ChangeFailure) => AgentFileChangeRow,
): Done | ChangeFailure {
  const done = end.status === 'done' ? unlessLost(() => markDone(end)) : undefined;
  if (done) return done;
  const failure = end.status === 'done' ? UNKNOWN : end;
  return unlessLost(() => markFailure(failure)) ? failure : UNKNOWN;
}

const versionsOf = ({ file, copy }: Installed) => ({
  version: versionOf(file),
  ...(copy && { backupVersion: versionOf(copy) }),
});

function versionOf({ present }: BoundNode): string {
  const { dev, ino, mode, mtimeNs, ctimeNs, size } = present;
  return sha256([dev, ino, mode, mtimeNs, ctimeNs, size].join(':'));
}

function readFacts({ localMetadata }: AgentFileChangeRow): Facts {
  const facts = parseJson(localMetadata);
  if (!isFacts(facts)) throw new LocalAgentError('LOCAL_REQUEST_INVALID');
  return facts;
}

function isFacts(value: unknown): value is Facts {
  if (!isPlainRecord(value)) return false;
  const { schemaVersion, ...digests } = value;
  const isKnown = (name: string) => ['intent', 'version', 'backupVersion'].includes(name);
  return (
    schemaVersion === 1 &&
    'intent' in digests &&
    Object.keys(digests).every(isKnown) &&
    Object.values(digests).every(isSha256)
  );
}
