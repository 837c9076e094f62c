import { posix } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { anySignal } from '../../common/any_signal';
import { CodedError, Refusal } from '../../common/errors';
import { say, sayAll } from '../../common/say';
import { isPlainRecord } from '../../rules/records';
import { ancestorsOf } from '../remote_path';
import { failureAt, type RemoteFiles } from '../server/remote_files';
import type { RemoteStats } from '../server/remote_stats';
import { type PasteContext, sftpClipboard } from './clipboard';
import type { ClipboardOperation } from './clipboard_payload';
import { type AskedTarget, SftpClipboardTransactionError } from './clipboard_transaction';
import { placeEntry } from './place_entry';
import type { SftpSession } from './session';
import { sftpSessions } from './sessions';
import { statsInTree } from './trees';

export interface PasteConflict {
  sourcePath: string;
  targetPath: string;
  /** The target exists. */
  conflict: boolean;
}

export interface PasteItem {
  sourcePath: string;
  /** What the person has decided about an existing target. */
  allowOverwrite: boolean;
}

export interface PasteItemResult {
  sourcePath: string;
  ok: boolean;
  /**
   * Empty when all went well. For a copy that isn't whole it says what is missing, and all the rest is there.
   */
  error: string;
}

type Failures = Map<string, SftpClipboardTransactionError>;

/** The outcome of a paste, by the paths of its sources. */
interface Outcome {
  failures: Failures;
  /** What the person is told about copies that aren't whole. */
  missing: Map<string, string>;
}

/** A session that is being closed waits no longer than this until an old target is back in its place. */
const UNDO_LIMIT_MS = 2000;

/** The existing targets that the person was asked about last. */
interface Question {
  nonce: string;
  targetDirectory: string;
  /** The targets by their paths. */
  targets: ReadonlyMap<string, AskedTarget>;
}

const questions = new WeakMap<SftpSession, Question>();

/** The cuts that are being pasted: what moves can't be moved a second time. */
const movingCuts = new Set<string>();

/** For each paste that runs, the paths on its server that are about to be written. */
const runningTargets = new Set<ReadonlySet<string>>();

const keyOf = (place: string | undefined, path: string) => JSON.stringify([place, path]);

/**
 * The paths that a paste is about to write. Until it has, nobody who pastes once more can be asked about
 * them. A copy beside its source gets a name of its own, so it is left out.
 */
function targetsOf(termId: string, directory: string, items: PasteItem[]): ReadonlySet<string> {
  const place = sftpSessions().get(termId)?.place;
  const targets = items.map(({ sourcePath }) => [
    sourcePath,
    posix.resolve('/', directory, posix.basename(sourcePath)),
  ]);
  return new Set(targets.flatMap(([from, to = '']) => (from === to ? [] : keyOf(place, to))));
}

export async function checkPaste(
  termId: string,
  directory: string,
  nonce: string,
): Promise<{ operation: ClipboardOperation; conflicts: PasteConflict[] }> {
  const context = await sftpClipboard().pasteContext(termId, directory, nonce);
  const { operation, paths } = context.payload;
  const { session, targetDirectory } = context;
  const isArriving = paths.some((path) => {
    const target = keyOf(session.place, posix.join(targetDirectory, posix.basename(path)));
    return [...runningTargets].some((targets) => targets.has(target));
  });
  if (isArriving) throw new Refusal(say('PASTE_UNDER_WAY'));
  const looks = await findConflicts(context, paths);
  if (looks.some(({ taken }) => taken)) {
    const at = await timeAt(session);
    const targets = looks.flatMap(({ targetPath, taken }) =>
      taken ? [[targetPath, noteTarget(session, targetPath, taken, at)] as const] : [],
    );
    questions.set(session, { nonce, targetDirectory, targets: new Map(targets) });
  }
  // Paths that can't be pasted are reported after the paste, with what became of the others.
  const conflicts = looks.map(({ sourcePath, targetPath, conflict }) => ({
    sourcePath,
    targetPath,
    conflict,
  }));
  return { operation, conflicts };
}

/**
 * The time by the server's clock, in seconds since 1970. Undefined where no command runs, or where the server
 * knows no parts of a second.
 */
async function timeAt(session: SftpSession): Promise<string | undefined> {
  const time = await session.run('date +%s.%N').catch(() => '');
  return /^\d+\.\d+$/.test(time) ? time : undefined;
}

/** Notes how a target is now. A folder is looked through while the person reads the question. */
function noteTarget(
  { files }: SftpSession,
  path: string,
  itself: RemoteStats,
  at: string | undefined,
): AskedTarget {
  if (at !== undefined || !itself.isDirectory() || !files) return { itself, at };
  const inside = statsInTree(files, path);
  // The paste itself fails for the same reason, and reports it.
  inside.catch(() => {});
  return { itself, inside };
}

/** Copies or moves each path within the server, one after the other; a failure doesn't stop the rest. */
export async function paste(
  termId: string,
  directory: string,
  nonce: string,
  items: PasteItem[],
  signal?: AbortSignal,
): Promise<{ operation: ClipboardOperation; results: PasteItemResult[] }> {
  requireItems(items);
  const isCut = sftpClipboard().holdsCut(nonce);
  if (isCut && movingCuts.has(nonce)) throw new CodedError(say('PASTE_RUNNING'), 'SFTP_CLIPBOARD_BUSY');
  if (isCut) movingCuts.add(nonce);
  const targets = targetsOf(termId, directory, items);
  runningTargets.add(targets);
  try {
    return await pasteItems(termId, directory, nonce, items, signal);
  } finally {
    runningTargets.delete(targets);
    if (isCut) movingCuts.delete(nonce);
  }
}

function requireItems(items: unknown): void {
  if (!Array.isArray(items) || items.length === 0) throw new Refusal(say('PASTE_EMPTY'));
  const areComplete = items.every(
    (item) =>
      isPlainRecord(item) && typeof item.sourcePath === 'string' && typeof item.allowOverwrite === 'boolean',
  );
  if (!areComplete) throw new Refusal(say('PASTE_REQUEST_INVALID'));
}

/** What was found out about one of the sources. */
interface Look extends PasteConflict {
  /** What stands at the target, and may be replaced. */
  taken?: RemoteStats | undefined;
  /** Why the source can't be pasted, if it can't. */
  refusal?: Refusal;
}

type Step = PasteItem & Look;

async function pasteItems(
  termId: string,
  directory: string,
  nonce: string,
  items: PasteItem[],
  signal?: AbortSignal,
) {
  const context = await sftpClipboard().pasteContext(termId, directory, nonce);
  const { operation } = context.payload;
  const sources = items.map(({ sourcePath }) => sourcePath);
  const conflicts = await findConflicts(context, sources);
  const steps = conflicts.map((conflict, at): Step => ({ ...(items[at] as PasteItem), ...conflict }));
  const unexpected = steps.filter(({ conflict, allowOverwrite }) => conflict && !allowOverwrite);
  if (unexpected.length > 0) {
    const targets = sayAll(unexpected.map(({ targetPath }) => targetPath));
    throw targetChanged(say('PASTE_ASK_AGAIN', { targets }));
  }

  // A target that has appeared only now was in no question.
  const question = questions.get(context.session);
  const isMeant = question?.nonce === nonce && question.targetDirectory === context.targetDirectory;
  const targets = isMeant ? question.targets : undefined;
  const seen = steps.map((step) => ({
    ...step,
    allowOverwrite: step.conflict,
    asked: targets?.get(step.targetPath),
  }));
  const { failures, missing } = await runSteps(context, seen, signal);
  if (operation === 'cut') {
    // A source that has arrived is no longer to be moved, even if a part of it remains: that would replace
    // the whole by a part.
    const moved = sources.filter((path) => failures.get(path)?.targetCommitted ?? true);
    await sftpClipboard().forgetMoved(nonce, moved);
  }
  if (failures.size > 0) throw failureOf(failures, steps.length, [...missing.values()].filter(Boolean));
  const resultOf = (sourcePath: string) => ({ sourcePath, ok: true, error: missing.get(sourcePath) ?? '' });
  return { operation, results: sources.map(resultOf) };
}

/**
 * Runs a paste as work of its session, so that a page that goes away meanwhile leaves no half copies behind.
 */
async function runSteps(context: PasteContext, steps: Step[], signal?: AbortSignal): Promise<Outcome> {
  const closing = new AbortController();
  using stop = anySignal(signal, closing.signal);
  const running = runInTurn(context, steps, stop);
  const done = context.session.startWork(() => {
    closing.abort(changed());
    return Promise.race([running, wait(UNDO_LIMIT_MS, undefined, { ref: false })]);
  });
  try {
    return await running;
  } finally {
    done();
  }
}

async function runInTurn(
  { payload, session }: PasteContext,
  steps: Step[],
  stop: AbortSignal,
): Promise<Outcome> {
  const { operation } = payload;
  const failures: Failures = new Map();
  const missing = new Map<string, string>();
  // Kept for the whole paste, since what has begun is undone while the session is being closed.
  const { files } = session;
  if (!files) throw changed();
  for (const step of steps) {
    try {
      stop.throwIfAborted();
      if (step.refusal) throw new SftpClipboardTransactionError(step.refusal.message, 'operation-failed');
      const place = (targetPath: string) =>
        placeEntry(files, session, { ...step, targetPath, operation }, stop);
      const { sourcePath, targetPath } = step;
      const isBeside = targetPath === sourcePath;
      missing.set(
        sourcePath,
        await (isBeside ? withFreePath(files, session, sourcePath, place) : place(targetPath)),
      );
    } catch (error) {
      failures.set(step.sourcePath, error as SftpClipboardTransactionError);
    }
  }
  return { failures, missing };
}

function failureOf(failures: Failures, tried: number, missing: string[]): CodedError {
  const details = [...failures].map(([path, { message: reason }]) =>
    // Some reasons begin with the path themselves.
    reason.startsWith(path) ? reason : say('REASON_AT', { path, reason }),
  );
  const told = say('SOME_NOT_PASTED', { failed: failures.size, total: tried, reason: sayAll(details) });
  const message = sayAll([told, ...missing]);
  const isOnlyChange = [...failures.values()].every(({ code }) => code === 'target-changed');
  if (isOnlyChange && failures.size === tried) return targetChanged(message);
  return new CodedError(message, 'SFTP_CLIPBOARD_PARTIAL_FAILURE');
}

const targetChanged = (message: string) => new CodedError(message, 'SFTP_CLIPBOARD_TARGET_CHANGED');

/** Gives one result for each source, in their order. Fails where none of them can be pasted. */
async function findConflicts(context: PasteContext, sources: string[]): Promise<Look[]> {
  const byTarget = new Map<string, string>();
  const looks: Promise<Look>[] = [];
  for (const sourcePath of sources) {
    const targetPath = posix.join(context.targetDirectory, posix.basename(sourcePath));
    const refusal = refusalOf(context, sourcePath, targetPath, byTarget.get(targetPath));
    looks.push(
      refusal ? Promise.reject(new Refusal(refusal)) : lookAt(context.session, sourcePath, targetPath),
    );
    if (refusal) break;
    byTarget.set(targetPath, sourcePath);
  }
  const found = await Promise.all(looks);
  const [first] = found;
  if (first?.refusal && found.every(({ refusal }) => refusal)) throw first.refusal;
  return seeThroughLinks(context, found);
}

/**
 * Links may lead from the target to the folder that a source is in; a copy then gets a name of its own there.
 * A target is replaced with all that is in it, so no source may lie within one.
 */
async function seeThroughLinks(
  { payload, session, targetDirectory }: PasteContext,
  looks: Look[],
): Promise<Look[]> {
  const realPath = async (path: string) => (await session.files?.realPath(path)) ?? path;
  const sources = looks.map(({ sourcePath }) => sourcePath);
  const parents = [...new Set(sources.map((path) => posix.dirname(path)))];
  const [directory, realParents] = await Promise.all([
    realPath(targetDirectory),
    Promise.all(parents.map(realPath)),
  ]);
  const targets = new Set(sources.map((path) => posix.join(directory, posix.basename(path))));
  const endangered = realParents.flatMap((path) => ancestorsOf(`${path}/`)).find((path) => targets.has(path));
  if (endangered !== undefined) throw new Refusal(say('PASTE_OVER_SOURCE', { endangered }));
  const own = parents.filter((_, at) => realParents[at] === directory);
  if (own.length > 0 && payload.operation === 'cut') throw new Refusal(say('PASTE_SAME_FOLDER'));
  return looks.map((look) => {
    const { sourcePath, refusal } = look;
    if (!own.includes(posix.dirname(sourcePath))) return look;
    return { sourcePath, targetPath: sourcePath, conflict: false, refusal };
  });
}

/**
 * Says why a source can't be pasted, as far as the paths alone tell; the empty text when nothing speaks
 * against it.
 */
function refusalOf(
  { payload, targetDirectory }: PasteContext,
  sourcePath: string,
  targetPath: string,
  earlierSource: string | undefined,
): string {
  if (!payload.paths.includes(sourcePath) || earlierSource === sourcePath) return say('PASTE_LIST_INVALID');
  if (targetPath === sourcePath && payload.operation === 'cut') return say('PASTE_SAME_FOLDER');
  if (`${targetDirectory}/`.startsWith(`${sourcePath}/`)) return say('PASTE_INTO_ITSELF');
  return earlierSource === undefined ? '' : say('PASTE_SAME_NAMES');
}

async function lookAt(session: SftpSession, sourcePath: string, targetPath: string): Promise<Look> {
  try {
    const taken = await findTaken(session, sourcePath, targetPath);
    return { sourcePath, targetPath, conflict: taken !== undefined, taken };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return { sourcePath, targetPath, conflict: false, refusal: error };
  }
}

/**
 * Gives what stands at the target. Fails where the source can't be pasted, or can't take the target's place.
 */
async function findTaken(
  { files }: SftpSession,
  sourcePath: string,
  targetPath: string,
): Promise<RemoteStats | undefined> {
  const [source, target] = await Promise.all([
    files?.lstat(sourcePath).catch((error) => {
      throw new Refusal(failureAt(sourcePath, error));
    }),
    files?.findItself(targetPath),
  ]);
  if (!source?.isFile() && !source?.isDirectory() && !source?.isSymbolicLink()) {
    throw new Refusal(say('SPECIAL_FILE_NOT_PASTED', { sourcePath }));
  }
  if (targetPath === sourcePath) return undefined;
  if (target && target.isDirectory() !== source.isDirectory()) {
    throw new Refusal(say('REASON_AT', { path: targetPath, reason: say('OTHER_KIND_THERE') }));
  }
  return target ?? undefined;
}

/** The names that copies beside their sources are about to get. */
const promisedNames = new Set<string>();

/**
 * Finds a free name for a copy beside its source. A second paste that begins before the first copy is there
 * gets the next name.
 */
async function withFreePath<T>(
  files: RemoteFiles,
  { place }: SftpSession,
  path: string,
  use: (free: string) => Promise<T>,
): Promise<T> {
  const { dir, name, ext } = posix.parse(path);
  const [stem, extension] = (await files.lstat(path)).isDirectory() ? [`${name}${ext}`, ''] : [name, ext];
  for (let count = 1; ; count++) {
    const free = posix.join(dir, `${stem} (${count})${extension}`);
    const promised = keyOf(place, free);
    if (promisedNames.has(promised)) continue;
    promisedNames.add(promised);
    try {
      if (!(await files.findItself(free))) return await use(free);
    } finally {
      promisedNames.delete(promised);
    }
  }
}

const changed = () => new SftpClipboardTransactionError(say('PASTE_SESSION_CHANGED'), 'operation-failed');
