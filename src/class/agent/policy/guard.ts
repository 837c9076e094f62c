/**
 * What no permission mode lets through by itself. It is asked before the table of modes, for servers, FTP and this
 * machine alike, and can only make an answer stricter. It alone knows which files matter more than others.
 */
import type { AgentGrantScope } from '../../../rules/agent_permissions';
import type { AgentTool, PathUse } from '../tools/tool';
import { isOwnPath, isWithin, ownFolders, pathKey } from './own_folders';
import { holdsPowerfulFiles, runsOrLetsIn } from './powerful_paths';
import { isSensitiveFilePath } from './sensitive_paths';
import { allowedAgentGrantScopes } from './tool_permissions';

interface GuardedCall {
  tool: Pick<AgentTool, 'paths'>;
  arguments: Record<string, unknown>;
}

/** `ask` holds in every mode but full access, and a yes to it is for one call. */
export function guardCall(call: GuardedCall): 'deny' | 'ask' | undefined {
  const uses = pathsOf(call);
  if (closedPathOf(call) !== undefined) return 'deny';
  const isGrave = uses.some(
    ({ path, use }) =>
      losesFile(call, use) || showsSecrets(path, use) || changesPower(path, use) || holdsOwnFolder(path, use),
  );
  return isGrave ? 'ask' : undefined;
}

/** How far a yes to the call may reach; undefined where its tool sets no limit. */
export function grantScopesOf(
  tool: AgentTool,
  args: Record<string, unknown>,
): readonly AgentGrantScope[] | undefined {
  if (guardCall({ tool, arguments: args })) return ['once'];
  const { definition, approvalScopes, localExecutionClass } = tool;
  return allowedAgentGrantScopes(definition.name, args, approvalScopes, localExecutionClass);
}

/** The one by which the call would get at this program itself. */
export const closedPathOf = (call: GuardedCall): string | undefined =>
  pathsOf(call).find(({ path }) => isOwnPath(path))?.path;

interface UsedPath {
  path: string;
  use: PathUse;
}

/** What the tool refuses itself has no path yet. */
function pathsOf({ tool: { paths }, arguments: args }: GuardedCall): UsedPath[] {
  return Object.entries(paths).flatMap(([name, use]) => {
    const path = args[name];
    return typeof path === 'string' && use !== 'no file' ? { path, use } : [];
  });
}

/** Who puts another file in the place of one without a copy has deleted it. */
const losesFile = ({ arguments: { overwrite } }: GuardedCall, use: PathUse): boolean =>
  use === 'replace' && overwrite === true;

const CHANGES: ReadonlySet<PathUse> = new Set(['write', 'replace', 'entry', 'move']);
/** What is done to a folder is done to all that is in it. */
const ON_THE_WHOLE: ReadonlySet<PathUse> = new Set(['entry', 'move']);

/** Also a new name, owner or mode for what lies above such files: nobody could log in any more. */
const changesPower = (path: string, use: PathUse): boolean =>
  (CHANGES.has(use) && runsOrLetsIn(path)) || (ON_THE_WHOLE.has(use) && holdsPowerfulFiles(path));

/** Under another name nobody would know them again. This machine's are never read at all. */
const showsSecrets = (path: string, use: PathUse): boolean =>
  (use === 'read' || use === 'move') && isSensitiveFilePath(path);

/** A distribution's search knows nothing of this program. */
function holdsOwnFolder(path: string, use: PathUse): boolean {
  const reachesBelow = ON_THE_WHOLE.has(use) || (use === 'search' && process.platform === 'win32');
  return reachesBelow && ownFolders().some((folder) => isWithin(folder, pathKey(path)));
}
