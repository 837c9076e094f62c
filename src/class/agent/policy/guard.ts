/**
 * Finds calls that no permission mode lets through by itself. This is asked before the table of modes, for
 * servers, FTP and this machine alike, and can only make an answer stricter. Only here is decided which files
 * matter more than others.
 */
import { posix } from 'node:path';
import type { AgentGrantScope } from '../../../rules/agent_permissions';
import { agentResourceRefKey } from '../../../rules/agent_resources';
import type { AgentPermissionMode } from '../../../rules/permission_modes';
import type { AgentTool, PathUse } from '../tools/tool';
import { isOwnPath, isWithin, ownFolders, pathKey } from './own_folders';
import { holdsPowerfulFiles, runsOrLetsIn } from './powerful_paths';
import { isPageCode, isStartedByClick } from './program_files';
import { isServed, isSite, publishes } from './published_files';
import { holdsRedactionMark } from './redaction';
import { isResourceRef } from './resource_refs';
import { isSensitiveFilePath } from './sensitive_paths';
import { allowedAgentGrantScopes, ROOT_READS, rootScopeOf } from './tool_permissions';

interface GuardedCall {
  tool: Pick<
    AgentTool,
    'paths' | 'pathBehind' | 'sendsOut' | 'localExecutionClass' | 'requiredCapabilities' | 'targetKinds'
  >;
  arguments: Record<string, unknown>;
  /** Who may know the secrets that the run has read. See the checkpoint of the run. */
  exposedTo?: readonly string[] | undefined;
  /** True when the call changes a script of this machine, which its old text has shown. */
  changesProgram?: boolean | undefined;
}

/** `ask` holds in every mode but full access, and a yes to it is for one call. */
export function guardCall(call: GuardedCall): 'deny' | 'ask' | undefined {
  const uses = pathsOf(call);
  if (closedPathOf(call) !== undefined) return 'deny';
  const isGrave = uses.some(
    ({ path, use }) =>
      losesFile(call, use) ||
      locksOut(call, use) ||
      showsSecrets(path, use) ||
      changesPower(path, use) ||
      isRunHere(call, path) ||
      holdsOwnFolder(path, use),
  );
  return isGrave || call.changesProgram || publishes(call.arguments) || mayLeak(call) ? 'ask' : undefined;
}

/**
 * Who may know a secret once the call is carried out; undefined as long as none was read. When a secret was
 * taken out of the answer, others may still stand in it.
 */
export function exposedBy(
  call: GuardedCall,
  answer = '',
  isRedacted = holdsRedactionMark(answer),
): string[] | undefined {
  const hasRead =
    call.exposedTo !== undefined ||
    pathsOf(call).some(({ path, use }) => showsSecrets(path, use)) ||
    // Tools without targets show what everybody can read on the web, or what was read before.
    (isRedacted && call.tool.targetKinds !== undefined) ||
    (isCommand(call) && (namesSecrets(call.arguments) || isUnreadable(answer)));
  return hasRead ? [...new Set([...(call.exposedTo ?? []), ...readersOf(call)])] : undefined;
}

/** Whether the call runs a command, or waits for one that goes on. */
const isCommand = ({ tool }: GuardedCall): boolean =>
  tool.requiredCapabilities?.includes('command.exec') === true;

/** Most shells ignore quotes and backslashes within a name, so they are taken out. */
function namesSecrets({ command, cwd }: Record<string, unknown>): boolean {
  const text = `${cwd ?? ''} ${command ?? ''}`.replace(/["']/g, '');
  const words = [text, text.replaceAll('\\', '')].flatMap((one) => one.split(/[\s;|&<>()`=:,]+/));
  // What a name means can depend on where it is.
  const pathOf = (word: string) => (word.includes('/') ? posix.resolve(`/${cwd ?? ''}`, word) : word);
  return words.some((word) => word !== '' && isSensitiveFilePath(pathOf(word)));
}

/** Whether the answer holds encoded text, in which nobody could know what to take out. */
const isUnreadable = (answer: string): boolean =>
  (answer.match(ENCODED) ?? []).some((run) => /[a-z]/.test(run) && /[A-Z]/.test(run) && /\d/.test(run));

/** Encoded text. It is longer than the digests that logs are full of, and has no slashes, unlike a path. */
const ENCODED = /[A-Za-z0-9+=]{60,}/g;

/** How far a yes to the call may reach; undefined where its tool sets no limit. */
export function grantScopesOf(
  tool: AgentTool,
  args: Record<string, unknown>,
  { exposedTo, mode }: { exposedTo?: readonly string[] | undefined; mode: AgentPermissionMode },
): readonly AgentGrantScope[] | undefined {
  if (guardCall({ tool, arguments: args, exposedTo })) return ['once'];
  if (args.asRoot === true) {
    const scope = rootScopeOf(tool.risk, args);
    return scope === ROOT_READS || (scope && mode === 'auto') ? ['once', 'tool_run'] : ['once'];
  }
  const { definition, approvalScopes, localExecutionClass } = tool;
  return allowedAgentGrantScopes(definition.name, args, approvalScopes, localExecutionClass);
}

/** The path by which the call would get at this program itself. */
export const closedPathOf = (call: GuardedCall): string | undefined =>
  pathsOf(call).find(({ path }) => isOwnPath(path))?.path;

interface UsedPath {
  path: string;
  use: PathUse;
}

/**
 * All paths that the call uses. Arguments that aren't text are passed over, because the tool refuses them
 * itself.
 */
function pathsOf({ tool, arguments: args }: GuardedCall): UsedPath[] {
  const behind = tool.pathBehind?.(args);
  const named = Object.entries(tool.paths).flatMap(([name, use]) => {
    const path = args[name];
    return typeof path === 'string' && use !== 'no file' ? { path, use } : [];
  });
  return behind === undefined ? named : [...named, { path: behind, use: 'write' }];
}

/** Putting a file in the place of another one, without a copy, deletes that one. */
const losesFile = ({ arguments: { overwrite } }: GuardedCall, use: PathUse): boolean =>
  use === 'replace' && overwrite === true;

const CHANGES: ReadonlySet<PathUse> = new Set(['write', 'folder', 'replace', 'entry', 'move']);
/** Uses of a folder that concern all that is in it. */
const ON_THE_WHOLE: ReadonlySet<PathUse> = new Set(['entry', 'move']);

/**
 * Whether the call writes a file of this machine that the person starts with a click or by its name, or a web
 * server for its next visitor.
 */
const isRunHere = ({ tool, arguments: { content } }: GuardedCall, path: string): boolean =>
  tool.localExecutionClass !== undefined &&
  content !== undefined &&
  (isStartedByClick(path) || (isPageCode(path) && isServed(path)));

/**
 * Whether the call changes files that run by themselves or let somebody in. A new name, owner or mode for a
 * folder above them counts as well: nobody could log in any more.
 */
const changesPower = (path: string, use: PathUse): boolean =>
  (CHANGES.has(use) && runsOrLetsIn(path)) || (ON_THE_WHOLE.has(use) && holdsPowerfulFiles(path));

/**
 * Whether a new mode keeps the owner from reading. Any folder can be a home, and nobody gets into a home that
 * its owner can't read.
 */
const locksOut = ({ arguments: { mode } }: GuardedCall, use: PathUse): boolean =>
  use === 'entry' && typeof mode === 'string' && /^0?[0-3]..$/.test(mode);

/**
 * Whether the call reads or moves a file with secrets: under another name, nobody would recognise it. Those
 * of this machine are never read at all.
 */
const showsSecrets = (path: string, use: PathUse): boolean =>
  (use === 'read' || use === 'move') && isSensitiveFilePath(path);

/**
 * Whether the call may give a secret away that was read before. A secret can look like anything, so the text
 * of the arguments says nothing. What goes to a search engine or to the visitors of a web site needs an approval
 * each time, and sending something to another machine only once. `known_addresses.ts` is about the addresses that
 * a call names.
 */
const mayLeak = (call: GuardedCall): boolean =>
  call.exposedTo !== undefined &&
  (call.tool.sendsOut === true ||
    isForVisitors(call) ||
    readersOf(call).some((key) => !call.exposedTo?.includes(key)));

const isForVisitors = (call: GuardedCall): boolean =>
  pathsOf(call).some(
    ({ path, use }) => CHANGES.has(use) && (isServed(path) || isSite(call.arguments.targetRef)),
  );

/** Who would get to know what the call holds: the keys of all resources that it names. */
const readersOf = ({ arguments: args }: GuardedCall): string[] =>
  Object.values(args).filter(isResourceRef).map(agentResourceRefKey);

/**
 * Whether the call reaches one of this program's folders from above. Searches leave these out, but not those
 * in a distribution on Windows.
 */
function holdsOwnFolder(path: string, use: PathUse): boolean {
  const reachesBelow = ON_THE_WHOLE.has(use) || (use === 'search' && process.platform === 'win32');
  return reachesBelow && ownFolders().some((folder) => isWithin(folder, pathKey(path)));
}
