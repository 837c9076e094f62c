import { and, asc, desc, eq, getTableColumns, sql } from 'drizzle-orm';
import { messageOf, Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { AgentFileChange } from '../../../entity/agent_file_change';
import type { AgentFileChangeStatus } from '../../../types/agent_file_change';
import type {
  AgentLocalResourceRef,
  AgentRemoteResourceRef,
  AgentResourceRef,
} from '../../../types/agent_resource';
import { findRow, insertRow, updateRow } from '../../database/rows';
import { parseJson } from '../../parse_json';
import { LocalAgentContextError } from '../policy/local_errors';
import { asLocalTarget } from '../policy/local_target';
import { redactStoredText } from '../policy/stored_redaction';
import { AgentRefusal } from '../refusal';
import { boundedCount } from './bounded_count';
import { isOfConversation } from './conversation_runs';
import { agentDatabase, withAgentTransaction } from './database';
import { flushAgentDatabase } from './flush';

/** An old content can be long, and is read only to put it back. */
const { oldContent, ...columns } = getTableColumns(AgentFileChange);

export type AgentFileChangeRow = Omit<typeof AgentFileChange.$inferSelect, 'oldContent'>;

interface NewFileChange
  extends Pick<
    AgentFileChangeRow,
    'id' | 'path' | 'backupPath' | 'expectedSha256' | 'appliedSha256' | 'validator'
  > {
  localMetadata?: string | undefined;
  place?: string | undefined;
}

/** A change of a file whose old content is kept with the record. */
type KeptFileChange = Omit<NewFileChange, 'backupPath' | 'validator'>;

const keep = (old: Buffer | null) =>
  ({ backupPath: '', validator: 'none', oldContent: old?.toString('base64') ?? '' }) as const;

/** The call of a tool that changes a file, or takes a change back. */
interface FileChangeCall {
  runId: string;
  toolCallId?: string | undefined;
  terminalId?: string | undefined;
}

/** The same for a file of this machine. */
export interface NativeFileChangeCall {
  runId: string;
  operationId: string;
  snapshot: { target: AgentLocalResourceRef };
  /** Throws when the call may no longer act. */
  assertCurrent(): void;
}

/**
 * The changes with these statuses can be taken back. As long as the outcome of one is open, the file may hold
 * what the agent wrote.
 */
const CAN_ROLL_BACK: readonly AgentFileChangeStatus[] = [
  'applied',
  'unknown',
  'rollback_failed',
  'rollback_unknown',
];

/** Whether a change still has something to take back. The file itself tells whether that is possible. */
export const canBeTakenBack = ({ status }: Pick<AgentFileChangeRow, 'status'>): boolean =>
  CAN_ROLL_BACK.includes(status);

export function assertCanBeTakenBack(change: Pick<AgentFileChangeRow, 'status'>): void {
  if (!canBeTakenBack(change)) throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CHANGE_TAKEN_BACK'));
}

/** Whether the file is in a Linux system within Windows, whose own programs change its files. */
export const isInDistribution = ({ localMetadata }: Pick<AgentFileChangeRow, 'localMetadata'>): boolean =>
  (parseJson(localMetadata) as { kind?: unknown } | undefined)?.kind === 'wsl-file';

/**
 * The digest of the file before the change. If nobody has heard how the write ended, only the expected one is
 * known.
 */
export const oldDigestOf = ({
  originalSha256,
  expectedSha256,
}: Pick<AgentFileChangeRow, 'originalSha256' | 'expectedSha256'>): string => originalSha256 || expectedSha256;

/** Whether the change has made the file, so that taking it back deletes the file. */
export const isNewFile = (change: Parameters<typeof oldDigestOf>[0]): boolean => oldDigestOf(change) === '';

/**
 * Records each file that the agent changes: first that it will be changed, then how that went. This class
 * touches no file. Its records are all that it takes to undo a change.
 */
export class AgentFileChangeStore {
  /** Records a change on a server. Only after that may the file be changed. */
  async create(call: FileChangeCall, change: NewFileChange): Promise<AgentFileChangeRow> {
    const { runId, toolCallId = '', terminalId } = call;
    if (!terminalId) throw new Refusal('文件变更缺少目标终端');
    return this.store({ ...change, runId, toolCallId, terminalId });
  }

  /** Records a change on this machine with the old content; null for a new file. */
  async createNative(
    call: NativeFileChangeCall,
    old: Buffer | null,
    change: KeptFileChange,
  ): Promise<AgentFileChangeRow> {
    const { runId, operationId: toolCallId } = call;
    const targetRef = targetText(call.snapshot.target);
    return this.store({ ...keep(old), ...change, runId, toolCallId, terminalId: '', targetRef }, () => {
      call.assertCurrent();
      if (findRow(agentDatabase(), AgentFileChange, change.id))
        throw new LocalAgentContextError('LOCAL_AGENT_REQUEST_CONFLICT');
    });
  }

  /** Records a change on an FTP server with the old content. */
  createOnSite(
    { runId, toolCallId = '' }: FileChangeCall,
    ref: AgentRemoteResourceRef,
    old: Buffer,
    change: KeptFileChange,
  ): Promise<AgentFileChangeRow> {
    const targetRef = JSON.stringify(ref);
    return this.store({ ...keep(old), ...change, runId, toolCallId, terminalId: '', targetRef });
  }

  /** The old content of a change whose record names no copy. */
  readOldContent({ id }: AgentFileChangeRow): Buffer {
    const [row] = agentDatabase()
      .select({ oldContent })
      .from(AgentFileChange)
      .where(eq(AgentFileChange.id, id))
      .all();
    return Buffer.from(row?.oldContent ?? '', 'base64');
  }

  markApplied(change: AgentFileChangeRow, originalSha256: string): AgentFileChangeRow {
    const appliedAt = new Date().toISOString();
    return this.save(change, { originalSha256, status: 'applied', error: '', appliedAt });
  }

  markWriteOutcome(
    change: AgentFileChangeRow,
    status: AgentFileChangeStatus,
    error = '',
    originalSha256 = '',
  ): AgentFileChangeRow {
    const original = originalSha256 || change.originalSha256;
    return this.save(change, { status, error: redactStoredText(error), originalSha256: original });
  }

  /** Marks the open writes of a run whose process has ended: nobody hears any more how they went. */
  loseWrites(runId: string): void {
    const { status } = AgentFileChange;
    withAgentTransaction((tx) => {
      const isLeft = and(eq(AgentFileChange.runId, runId), eq(status, 'preparing'));
      const left = tx.select().from(AgentFileChange).where(isLeft).all();
      for (const { id } of left) updateRow(tx, AgentFileChange, id, { status: 'unknown' });
    });
  }

  /** Finds a change on any machine that the person can take back. */
  requireForPerson(id: unknown): AgentFileChangeRow {
    const change = typeof id === 'string' ? findRow(agentDatabase(), AgentFileChange, id) : undefined;
    if (!change) throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_CHANGE_GONE'));
    assertCanBeTakenBack(change);
    return change;
  }

  /** Finds a change on the given host, whichever run made it. */
  getLocalChange(id: string, terminalId: string): AgentFileChangeRow | undefined {
    const change = findRow(agentDatabase(), AgentFileChange, id);
    return change?.terminalId === terminalId ? change : undefined;
  }

  /** Whether a conversation other than that of the run has made the change. */
  isOfOthers(id: string, runId: string): boolean {
    const { id: column, runId: madeBy } = AgentFileChange;
    const isOthers = and(eq(column, id), sql`NOT ${isOfConversation(madeBy, runId)}`);
    return agentDatabase().select({ id: column }).from(AgentFileChange).where(isOthers).get() !== undefined;
  }

  getForRollback(id: string, terminalId: string): AgentFileChangeRow {
    const change = this.getLocalChange(id, terminalId);
    if (!change) throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_CHANGE_UNKNOWN'));
    assertCanBeTakenBack(change);
    return change;
  }

  markRollbackOutcome(
    change: AgentFileChangeRow,
    { runId, toolCallId = '' }: FileChangeCall,
    status: AgentFileChangeStatus,
    error = '',
  ): AgentFileChangeRow {
    return this.save(change, {
      status,
      error: redactStoredText(error),
      rollbackRunId: runId,
      rollbackToolCallId: toolCallId,
      ...(status === 'rolled_back' && { rolledBackAt: new Date().toISOString() }),
    });
  }

  /** Recorded even if the call may no longer act, since its work is done. */
  markNativeRollbackOutcome(
    change: AgentFileChangeRow,
    { runId, operationId: toolCallId, snapshot }: NativeFileChangeCall,
    status: AgentFileChangeStatus,
    error = '',
  ): AgentFileChangeRow {
    if (change.terminalId || change.targetRef !== targetText(snapshot.target)) throw otherTarget();
    return this.markRollbackOutcome(change, { runId, toolCallId }, status, error);
  }

  /** Finds a change on this machine, unless it was made in another environment. */
  getNativeChange(id: string, target: AgentResourceRef): AgentFileChangeRow | undefined {
    const targetRef = targetText(target);
    const change = findRow(agentDatabase(), AgentFileChange, id);
    return change?.targetRef === targetRef && !change.terminalId ? change : undefined;
  }

  /** The changes of these runs that can still be taken back, oldest first. */
  listRestorable(runIds: readonly string[]): AgentFileChangeRow[] {
    return this.listOfRuns(runIds).filter(canBeTakenBack);
  }

  /** All changes of these runs, oldest first. */
  listOfRuns(runIds: readonly string[]): AgentFileChangeRow[] {
    return agentDatabase()
      .select(columns)
      .from(AgentFileChange)
      .where(sql`${AgentFileChange.runId} IN (SELECT value FROM json_each(${JSON.stringify(runIds)}))`)
      .orderBy(asc(sql`${AgentFileChange}.rowid`))
      .all();
  }

  /** The newest changes come first. */
  list(options: { runId?: string; terminalId?: string; limit?: number } = {}): AgentFileChangeRow[] {
    const { runId, terminalId, limit } = options;
    return agentDatabase()
      .select(columns)
      .from(AgentFileChange)
      .where(
        and(
          runId ? eq(AgentFileChange.runId, runId) : undefined,
          terminalId ? eq(AgentFileChange.terminalId, terminalId) : undefined,
        ),
      )
      .orderBy(desc(sql`${AgentFileChange}.rowid`))
      .limit(boundedCount(limit, 50, 200))
      .all();
  }

  private async store(
    change: typeof AgentFileChange.$inferInsert,
    check?: () => void,
  ): Promise<AgentFileChangeRow> {
    const stored = withAgentTransaction((tx) => {
      check?.();
      insertRow(tx, AgentFileChange, change);
      return findRow(tx, AgentFileChange, change.id) as AgentFileChangeRow;
    });
    try {
      await flushAgentDatabase();
    } catch (error) {
      // The tool ends here, so the file stays as it is.
      this.markWriteOutcome(stored, 'failed', messageOf(error));
      throw error;
    }
    return stored;
  }

  /** The caller may have noted something on the file's identity in the row, which is stored as well. */
  private save(change: AgentFileChangeRow, fields: Partial<AgentFileChangeRow>): AgentFileChangeRow {
    const changed = { localMetadata: change.localMetadata, ...fields };
    withAgentTransaction((tx) => updateRow(tx, AgentFileChange, change.id, changed));
    return { ...change, ...changed };
  }
}

function targetText(target: AgentResourceRef): string {
  const local = asLocalTarget(target);
  if (!local) throw otherTarget();
  return JSON.stringify(local);
}

const otherTarget = () => new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
