/**
 * Finds local paths in what the clipboard holds after a copy in the file manager. Only formats for files
 * count: a path that somebody typed and copied is text.
 */
import { stat } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import { pathOfAddress } from '../../common/file_address';

export interface ClipboardFormatContent {
  /** The format's name on the clipboard, including parameters such as a charset. */
  format: string;
  data: Buffer | string;
}

export const MAX_CLIPBOARD_FILE_PATHS = 1000;
const MAX_WINDOWS_PATH_LENGTH = 32_767;
const MAX_POSIX_PATH_LENGTH = 32_768;
/** Room for a path of the greatest length with every character escaped, and for the rest of the address. */
const MAX_FILE_URI_LENGTH = MAX_POSIX_PATH_LENGTH * 3 + 2048;

type Parser = (data: Buffer | string) => Iterable<string>;

const uriList =
  (platform: string): Parser =>
  (data) =>
    parseUriList(utf8(data), platform);

/** The formats of each platform, in the order in which they are read. */
const FORMATS: Record<string, Record<string, Parser>> = {
  win32: {
    CF_HDROP: (data) => splitAtNul(typeof data === 'string' ? data : decodeDropFiles(data)),
    FileNameW: (data) => splitAtNul(typeof data === 'string' ? data : data.toString('utf16le')),
    FileName: (data) => splitAtNul(typeof data === 'string' ? data : data.toString('latin1')),
    'text/uri-list': uriList('win32'),
  },
  darwin: {
    NSFilenamesPboardType: (data) => parseFinderNames(utf8(data)),
    'public.file-url': uriList('darwin'),
    'text/uri-list': uriList('darwin'),
  },
  linux: {
    'x-special/gnome-copied-files': (data) => parseGnomeCopiedFiles(utf8(data)),
    'text/uri-list': uriList('linux'),
  },
};

export function getClipboardFileFormats(platform: string): string[] {
  return Object.keys(FORMATS[platform] ?? {});
}

/** The name of a format without its parameters, for comparing. */
export function baseFormat(format: string): string {
  return (format.split(';')[0] ?? '').trim().toLowerCase();
}

/** Gives the paths in the contents. Content that can't be read gives none. */
export function parseClipboardFilePaths(contents: ClipboardFormatContent[], platform: string): string[] {
  const parsers = new Map(
    Object.entries(FORMATS[platform] ?? {}).map(([name, parse]) => [baseFormat(name), parse]),
  );
  const candidates: string[] = [];
  for (const { format, data } of contents) {
    for (const path of parsers.get(baseFormat(format))?.(data) ?? []) {
      if (candidates.length === MAX_CLIPBOARD_FILE_PATHS) break;
      candidates.push(path);
    }
  }
  return filterAbsoluteClipboardPaths(candidates, platform);
}

/** Keeps absolute paths only, and each only once, in its first spelling. */
export function filterAbsoluteClipboardPaths(candidates: string[], platform: string): string[] {
  const isWindows = platform === 'win32';
  const isAbsolute = isWindows ? /^([a-z]:[\\/]|\\\\[^\\/]+[\\/][^\\/]+)/i : /^\//;
  const longest = isWindows ? MAX_WINDOWS_PATH_LENGTH : MAX_POSIX_PATH_LENGTH;
  const paths = new Map<string, string>();
  for (const path of candidates) {
    if (paths.size === MAX_CLIPBOARD_FILE_PATHS) break;
    const key = isWindows ? path.replaceAll('/', '\\').toLowerCase() : path;
    if (path.length <= longest && !path.includes('\0') && isAbsolute.test(path) && !paths.has(key))
      paths.set(key, path);
  }
  return [...paths.values()];
}

export interface ExistenceLimits {
  /** The number of checks that run at the same time. */
  batchSize?: number;
  statTimeoutMs?: number;
  totalTimeoutMs?: number;
}

/**
 * Keeps the paths that exist. A check in a network folder that hangs can't be canceled, so after the first
 * timeout no further check is started.
 */
export async function filterExistingClipboardFilePaths(
  filePaths: string[],
  { batchSize = 16, statTimeoutMs = 1000, totalTimeoutMs = 3000 }: ExistenceLimits = {},
): Promise<string[]> {
  const deadline = performance.now() + totalTimeoutMs;
  const present: string[] = [];
  const paths = filePaths.slice(0, MAX_CLIPBOARD_FILE_PATHS);
  for (let from = 0; from < paths.length; from += batchSize) {
    const left = deadline - performance.now();
    if (left <= 0) break;
    const batch = paths.slice(from, from + batchSize);
    const found = await Promise.all(batch.map((path) => existsWithin(path, Math.min(statTimeoutMs, left))));
    present.push(...batch.filter((_, at) => found[at] === true));
    if (found.includes(null)) break;
  }
  return present;
}

/** Null if there was no answer in time. */
async function existsWithin(path: string, limit: number): Promise<boolean | null> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<null>((resolve) => {
    timer = setTimeout(resolve, limit, null);
  });
  const check = stat(systemPath(path)).then(
    (node) => node.isFile() || node.isDirectory(),
    () => false,
  );
  try {
    return await Promise.race([check, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

function utf8(data: Buffer | string): string {
  return data
    .toString('utf8')
    .replace(/^\ufeff/, '')
    .replace(/\0+$/, '');
}

function splitAtNul(text: string): string[] {
  return text.split('\0').filter((piece) => piece !== '' && piece.length <= MAX_WINDOWS_PATH_LENGTH);
}

const DROPFILES_BYTES = 20;
const DROPFILES_WIDE_AT = 16;

/** The list of names after the system's DROPFILES header, or the whole data if there is no such header. */
function decodeDropFiles(data: Buffer): string {
  const namesAt = data.length < DROPFILES_BYTES ? 0 : data.readUInt32LE(0);
  if (namesAt < DROPFILES_BYTES || namesAt >= data.length) return data.toString('utf16le');
  return data.subarray(namesAt).toString(data.readUInt32LE(DROPFILES_WIDE_AT) ? 'utf16le' : 'latin1');
}

function* parseUriList(text: string, platform: string): Iterable<string> {
  for (const line of text.split('\n')) {
    const address = line.trim();
    if (address === '' || address.startsWith('#') || address.length > MAX_FILE_URI_LENGTH) continue;
    const path = parseFileUrl(address, platform);
    if (path) yield path;
  }
}

const MALFORMED_ESCAPE = /%(?![\da-f]{2})/i;

function parseFileUrl(address: string, platform: string): string | null {
  if (!URL.canParse(address) || MALFORMED_ESCAPE.test(address)) return null;
  const url = new URL(address);
  if (url.protocol !== 'file:' || url.username || url.password || url.search || url.hash) return null;
  const path = pathOfAddress(address);
  // For "localhost" the `hostname` is empty, so any other value is another machine.
  if (platform !== 'win32') return url.hostname === '' ? path : null;
  const windowsPath = path.replace(/^\/([a-z])[:|]:?(?=\/)/i, '$1:').replaceAll('/', '\\');
  return url.hostname === '' ? windowsPath : `\\\\${url.hostname}${windowsPath}`;
}

/** Skips the first line, which says whether the files were copied or cut. */
function parseGnomeCopiedFiles(text: string): Iterable<string> {
  const end = text.indexOf('\n');
  const action = text.slice(0, Math.max(end, 0)).trim().toLowerCase();
  return action === 'copy' || action === 'cut' ? parseUriList(text.slice(end + 1), 'linux') : [];
}

const LAST_CHARACTER = 0x10ffff;
const XML_ENTITIES: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" };

/** Reads a property list that has an array of texts at its root. */
function parseFinderNames(text: string): string[] {
  const list = /<plist\b[^>]*>\s*<array>(.*)<\/array>\s*<\/plist>/s.exec(text)?.[1] ?? '';
  return [...list.matchAll(/<string>([^<]*)<\/string>/g)].map(([, content = '']) =>
    content.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (entity, hex, decimal, name) => {
      if (name) return XML_ENTITIES[name] ?? entity;
      const character = hex ? Number.parseInt(hex, 16) : Number(decimal);
      return character <= LAST_CHARACTER ? String.fromCodePoint(character) : entity;
    }),
  );
}
