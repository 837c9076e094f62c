/**
 * A command may run, read or pass on whatever lies on its machine. So its card tells which files its conversation has
 * changed there while nobody was asked, without guessing what the command uses.
 */
import { isPlainRecord } from '../../../rules/records';
import type { AgentFileChangeStatus } from '../../../types/agent_file_change';
import type { AgentFindings, ShownFile } from '../../../types/agent_findings';
import { agentResourceRefKey, parseAgentResourceRef } from '../policy/resource_refs';
import { type AgentFileChangeRow, AgentFileChangeStore, oldDigestOf } from '../records/file_changes';
import { decodeWhole } from '../resources/file_text';
import { changedSince, showFile } from './findings';
import type { LocalCall, ReadText } from './local_execution';
import { parseFileRef, readResource } from './resource_texts';
import type { AgentToolContext, UnaskedChange } from './tool';

/** Of more files only the paths are told, as of those that hold more, or no text. */
const MAX_TEXTS = 20;
const MAX_BYTES = 192 * 1024;

type ChangedFile = Pick<UnaskedChange, 'ref' | 'path' | 'asRoot'>;

interface TextPlace {
  /** Undefined for what is gone, no text or too long. The digest is that of the file's bytes. */
  read(file: ChangedFile): Promise<ReadText | undefined>;
  /** Has the person see it. */
  show(file: ShownFile): Promise<ShownFile>;
}

export const onServers = (context: AgentToolContext): TextPlace => ({
  async read({ ref, path, asRoot = false }) {
    try {
      return await readResource({ ...context, asRoot }, parseFileRef(ref, 'ref'), path, {
        maxBytes: MAX_BYTES,
      });
    } catch (error) {
      if (context.signal.aborted) throw error;
      return undefined;
    }
  },
  show: (file) => showFile(context, file),
});

/** Nothing of it is ever stored. */
export const onThisMachine = ({ readText: read }: LocalCall, signal: AbortSignal): TextPlace => ({
  read: async ({ path }) => read?.(path, signal),
  show: async (file) => file,
});

export async function findUnaskedChanges(
  changes: readonly UnaskedChange[],
  { read, show }: TextPlace,
): Promise<AgentFindings | undefined> {
  const files: ShownFile[] = [];
  const changed: object[] = [];
  /** By file: its latest change, and all tasks that have made one. */
  const unasked = new Map<string, { change: UnaskedChange; runIds: Set<string> }>();
  for (const change of changes) {
    const key = agentResourceRefKey(change.ref) + change.path;
    const { runIds = new Set<string>() } = unasked.get(key) ?? {};
    unasked.set(key, { change, runIds: runIds.add(change.runId) });
  }
  for (const { change, runIds } of unasked.values()) {
    const { ref, path, asRoot = false, seen = [] } = change;
    const file = { ref, path, asRoot };
    const records = recordsOf(runIds, file);
    const standing = records.find(({ status }) => !TAKEN_BACK.includes(status));
    if (records.length > 0 && !standing) continue;
    const after = files.length < MAX_TEXTS ? await read(file) : undefined;
    if (seen.includes(after?.sha256 ?? path)) continue;
    if (after === undefined) {
      files.push({ path });
      changed.push(file);
      continue;
    }
    const { content, sha256 } = after;
    if (standing && sha256 === oldDigestOf(standing)) continue;
    const before = standing && (await readOld(standing, (path) => read({ ...file, path })));
    // It was refused, as nothing but its record says.
    if (standing && before === undefined && records.every(({ appliedSha256 }) => appliedSha256 !== sha256))
      continue;
    files.push(await show({ path, after: content, ...(before && { before: before.content }) }));
    changed.push({ ...file, sha256 });
  }
  return files.length > 0 ? { changed, files } : undefined;
}

/** Fails when one of them is no longer what the person has seen. */
export async function assertAsShown({ changed }: AgentFindings, { read }: TextPlace): Promise<void> {
  if (!Array.isArray(changed)) return;
  for (const { ref, path, sha256, asRoot } of changed.filter(isPlainRecord)) {
    if (typeof path !== 'string' || typeof sha256 !== 'string') continue;
    const file = { ref: parseAgentResourceRef(ref, 'ref'), path, asRoot: asRoot === true };
    if ((await read(file))?.sha256 !== sha256) throw changedSince(path);
  }
}

/** Empty for a new file; undefined where the copy is gone, and for what is no text. */
async function readOld(
  change: AgentFileChangeRow,
  read: (path: string) => Promise<ReadText | undefined>,
): Promise<{ content: string } | '' | undefined> {
  if (change.backupPath) return read(change.backupPath);
  if (!oldDigestOf(change)) return '';
  const old = await decodeWhole(new AgentFileChangeStore().readOldContent(change));
  return old && { content: old.text };
}

const TAKEN_BACK: readonly AgentFileChangeStatus[] = ['rolled_back', 'rolled_back_validation_failed'];

/** Oldest first: beside the first one that stands lies what the file held before all of them. */
function recordsOf(runIds: ReadonlySet<string>, { ref, path }: ChangedFile): AgentFileChangeRow[] {
  const terminalId = ref.kind === 'terminal' ? ref.connectionId : '';
  return [...runIds]
    .flatMap((runId) => new AgentFileChangeStore().list({ runId, limit: 200 }).reverse())
    .filter((change) => change.terminalId === terminalId && change.path === path);
}
