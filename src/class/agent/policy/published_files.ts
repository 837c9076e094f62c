/** What everybody who visits a web site gets to see. */
import { posix } from 'node:path';
import { agentResourceRefKey } from '../../../rules/agent_resources';
import { isWithin, pathKey } from './own_folders';
import { isPageCode, isSourceCode } from './program_files';
import { isResourceRef } from './resource_refs';
import { isSensitiveFilePath } from './sensitive_paths';

/** Folders that web servers show to everybody, recognised by their usual names. */
const SERVED =
  /^(?:\/srv\/http|\/usr\/share\/(?:nginx|httpd|apache2)|.*\/(?:www|public(?:_html)?|httpdocs|htdocs|wwwroot|webroot|webapps))(?=\/)/;

/** The key of the innermost such folder around a file; undefined when there is none. */
const servedFolder = (path: string): string | undefined => SERVED.exec(pathKey(path))?.[0];

export const isServed = (path: string): boolean => servedFolder(path) !== undefined;

/**
 * Whether a move makes something public. The folder that is moved can itself become one that a web server
 * shows.
 */
function isMadePublic(oldPath: string, newPath: string): boolean {
  const folder = servedFolder(`${pathKey(newPath)}/-`);
  return folder !== undefined && !isWithin(pathKey(oldPath), folder);
}

/** Whatever lies on an FTP server is taken to be there for the visitors of a web site. */
export const isSite = (ref: unknown): boolean => isResourceRef(ref) && ref.kind === 'ftp';

/**
 * Whether a call gives visitors a file that lay elsewhere before. Pages that the model writes for them don't
 * count.
 */
export function publishes(args: Record<string, unknown>): boolean {
  const { oldPath, sourceRef, destinationRef, targetRef, artifactId, mode } = args;
  const from = oldPath ?? args.sourcePath;
  const to = args.newPath ?? args.destinationPath ?? args.path;
  if (typeof to !== 'string') return false;
  if (typeof mode === 'string')
    return READABLE_BY_ALL.test(mode) && (isSensitiveFilePath(to) || (isServed(to) && DATA.test(to)));
  const isPublic = isSite(destinationRef ?? targetRef) || isServed(to);
  if (artifactId !== undefined) return isPublic;
  if (typeof from !== 'string') return false;
  const isFromElsewhere = isResourceRef(sourceRef) && !isSame(sourceRef, destinationRef);
  return isFromElsewhere
    ? isPublic
    : isMadePublic(from, to) || (isPublic && opens(from, to, oldPath === from));
}

const isSame = (one: unknown, other: unknown): boolean =>
  isResourceRef(one) && isResourceRef(other) && agentResourceRefKey(one) === agentResourceRefKey(other);

/**
 * Whether a move or a copy within a site shows more to visitors. The server keeps them out of some folders,
 * as a file there says, and runs files that are named like pages instead of showing their text.
 */
function opens(from: string, to: string, isMoved: boolean): boolean {
  const leavesFolder = DATA.test(from) && posix.dirname(from) !== posix.dirname(to);
  return leavesFolder || (isMoved && from.endsWith('/.htaccess')) || (isRun(from) && !isRun(to));
}

const READABLE_BY_ALL = /^[0-7]{2,3}[4-7]$/;
const DATA = /\.(sql|dump|sqlite3?|db|mdb|bak|log|tar|tgz|zip|7z|gz|bz2|xz|zst)$/i;
const isRun = (path: string): boolean => isPageCode(path) || isSourceCode(path, true);
