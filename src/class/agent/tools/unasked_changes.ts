/**
 * A command may run, read or pass on any file of its machine. So its card shows all files that the
 * conversation has changed there without asking, instead of guessing which of them the command uses. The card
 * of a move does so for the files that it moves.
 */
import pLimit from 'p-limit';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';
import type { AgentFileChangeStatus } from '../../../types/agent_file_change';
import type { AgentFindings, ShownFile } from '../../../types/agent_findings';
import {
  agentResourceRefKey,
  parseAgentResourceRef,
  parseOptionalStoredAgentResourceRef,
} from '../policy/resource_refs';
import { type AgentFileChangeRow, AgentFileChangeStore, oldDigestOf } from '../records/file_changes';
import { decodeWhole } from '../resources/file_text';
import { changedSince, showFile } from './findings';
import type { LocalCall, ReadText } from './local_execution';
import { parseFileRef, readResource } from './resource_texts';
import type { AgentToolContext, UnaskedChange } from './tool';

/** With more changed files, the command is refused: nobody would look through them all. */
const MAX_FILES = 200;
/** A server far away takes its time for each file. */
const READ_AT_ONCE = 4;
/** If a file is longer or isn't text, only its path is shown. */
const MAX_BYTES = 192 * 1024;

type ChangedFile = Pick<UnaskedChange, 'ref' | 'path' | 'asRoot'>;

interface TextPlace {
  /** Undefined if the file is gone, too long or not text. The digest is that of its bytes. */
  read(file: ChangedFile): Promise<ReadText | undefined>;
  /** Prepares the texts of a file for the person's card. */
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

/** The texts of this machine go straight to the card and are never stored. */
export const onThisMachine = ({ readText: read }: LocalCall, signal: AbortSignal): TextPlace => ({
  read: async ({ path }) => read?.(path, signal),
  show: async (file) => file,
});

/** Finds the files that were changed without asking: first those that the command names, then the newest. */
export async function findUnaskedChanges(
  changes: readonly UnaskedChange[],
  command: unknown,
  place: TextPlace,
): Promise<AgentFindings | undefined> {
  const newest = new Map<string, UnaskedChange>();
  for (const change of [...changes].reverse()) {
    const key = agentResourceRefKey(change.ref) + change.path;
    const last = newest.get(key) ?? change;
    newest.set(key, change.mayBeOther ? { ...last, mayBeOther: true } : last);
  }
  const isNamed = ({ path }: UnaskedChange) => String(command).includes(path.replace(/.*[\\/]/, ''));
  const files = [...newest.values()].sort((a, b) => Number(isNamed(b)) - Number(isNamed(a)));
  const recorded = new AgentFileChangeStore().listOfRuns([...new Set(changes.map(({ runId }) => runId))]);
  let count = 0;
  const found = await pLimit(READ_AT_ONCE).map(files, async (change) => {
    if (count > MAX_FILES) return [];
    const seen = await findChange(change, recorded, place);
    if (!seen) return [];
    count += 1;
    return [seen];
  });
  if (count > MAX_FILES) throw new Refusal(say('AGENT_TOO_MANY_CHANGES', { max: MAX_FILES }));
  const shown = found.flat();
  if (shown.length === 0) return undefined;
  return { changed: shown.map(({ changed }) => changed), files: shown.map(({ file }) => file) };
}

/** Undefined for a file that is as it was, and for one that the person has already seen as it is. */
async function findChange(
  { ref, path, asRoot = false, seen = [], mayBeOther = false }: UnaskedChange,
  recorded: readonly AgentFileChangeRow[],
  { read, show }: TextPlace,
): Promise<{ file: ShownFile; changed: object } | undefined> {
  const changed = { ref, path, asRoot };
  const records = recorded.filter((one) => isOf(one, changed));
  // The first change that still stands has kept the text from before all of them.
  const standing = records.find(({ status }) => !TAKEN_BACK.includes(status));
  if (records.length > 0 && !standing && !mayBeOther) return undefined;
  const after = await read(changed);
  const known = standing ?? records[0];
  // The expected digest is the model's word, and could be that of the file that has come there.
  const old = known && (mayBeOther ? known.originalSha256 : oldDigestOf(known));
  if (old && after?.sha256 === old) return undefined;
  if (seen.includes(after?.sha256 ?? path)) return undefined;
  if (after === undefined) return { file: { path }, changed };
  const { content, sha256 } = after;
  const before = standing && (await readOld(standing, (path) => read({ ...changed, path })));
  // No old text was kept, and none of the changes has written what the file holds: they were refused.
  const isRefused = records.every(({ appliedSha256 }) => appliedSha256 !== sha256);
  if (standing && before === undefined && isRefused && !mayBeOther) return undefined;
  const file = await show({ path, after: content, ...(before && { before: before.content }) });
  return { file, changed: { ...changed, sha256 } };
}

/** Fails if one of the changed files is no longer as the person has seen it. */
export async function assertAsShown({ changed }: AgentFindings, { read }: TextPlace): Promise<void> {
  if (!Array.isArray(changed)) return;
  await pLimit(READ_AT_ONCE).map(changed.filter(isPlainRecord), async ({ ref, path, sha256, asRoot }) => {
    if (typeof path !== 'string' || typeof sha256 !== 'string') return;
    const file = { ref: parseAgentResourceRef(ref, 'ref'), path, asRoot: asRoot === true };
    if ((await read(file))?.sha256 !== sha256) throw changedSince(path);
  });
}

/** The text from before a change: empty for a new file, undefined if the backup is gone or isn't text. */
async function readOld(
  change: AgentFileChangeRow,
  read: (path: string) => Promise<ReadText | undefined>,
): Promise<{ content: string } | '' | undefined> {
  if (change.backupPath) {
    const old = await read(change.backupPath);
    return old?.sha256 === oldDigestOf(change) ? old : undefined;
  }
  if (!oldDigestOf(change)) return '';
  const old = await decodeWhole(new AgentFileChangeStore().readOldContent(change));
  return old && { content: old.text };
}

const TAKEN_BACK: readonly AgentFileChangeStatus[] = ['rolled_back', 'rolled_back_validation_failed'];

function isOf({ path, terminalId, targetRef }: AgentFileChangeRow, changed: ChangedFile): boolean {
  const ref = parseOptionalStoredAgentResourceRef(targetRef ?? '', terminalId);
  return (
    path === changed.path &&
    ref !== undefined &&
    agentResourceRefKey(ref) === agentResourceRefKey(changed.ref)
  );
}
