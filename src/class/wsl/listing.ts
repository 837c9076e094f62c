/**
 * Reads what the launcher of WSL prints about the distributions. Its messages are in the system's language,
 * so only exit codes, fixed system codes and the form of the lists are used.
 */

import { requireLocalWslDistribution } from '../../local/checks';
import { LocalError } from '../../local/local_error';
import type { LocalWslDistribution, LocalWslFailureCode } from '../../types/local_wsl';

const MAX_DISTRIBUTIONS = 256;

/**
 * Matches control characters except tab and line ends, and the characters that a decoder puts in for damaged
 * text.
 */
const OUTPUT_CONTROL = /(?![\t\n\r])[\p{Cc}\ufffd\ufeff]/u;

export function decodeOutput(bytes: Uint8Array): string {
  let text: string;
  try {
    text = new TextDecoder(encodingOf(bytes), { fatal: true }).decode(bytes);
  } catch (cause) {
    throw queryFailed(cause);
  }
  if (OUTPUT_CONTROL.test(text)) throw queryFailed();
  return text;
}

/**
 * The launcher writes UTF-16, or newer ones UTF-8 on request, without saying which, so it is recognised by
 * the bytes.
 */
export const encodingOf = (bytes: Uint8Array) => (isWide(Buffer.from(bytes)) ? 'utf-16le' : 'utf-8');

function isWide(bytes: Buffer): boolean {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return true;
  if (bytes.includes('\n\0') || bytes.includes('\r\0')) return true;
  return bytes.length % 2 === 0 && bytes.some((byte, position) => position % 2 === 1 && byte === 0);
}

/** The errors of a Windows without its Linux subsystem, as a plain number and in the form of COM. */
const SUBSYSTEM_NOT_PRESENT = [414, 0x8007019e];
const NOT_INSTALLED =
  /\b(?:WSL_E_WSL_OPTIONAL_COMPONENT_REQUIRED|WSL_E_NOT_INSTALLED|ERROR_LINUX_SUBSYSTEM_NOT_PRESENT|0x8007019e)\b/i;

/** The error code for a failed query: either WSL isn't installed, or the query failed for another reason. */
export function queryFailureCode(
  { code }: { code: number | null },
  stdout: string,
  stderr: string,
): LocalWslFailureCode {
  // The code is read as unsigned, since a large one may arrive as a negative number.
  const absent = code !== null && SUBSYSTEM_NOT_PRESENT.includes(code >>> 0);
  return absent || NOT_INSTALLED.test(stdout) || NOT_INSTALLED.test(stderr)
    ? 'LOCAL_WSL_NOT_INSTALLED'
    : 'LOCAL_WSL_QUERY_FAILED';
}

/** Reads the list that has one name in each line. If one line can't be a name, the whole list is refused. */
export function parseNames(text: string): string[] {
  const names = filledLines(text);
  if (names.length > MAX_DISTRIBUTIONS) throw new LocalError('LOCAL_WSL_OUTPUT_LIMIT');
  try {
    names.forEach(requireLocalWslDistribution);
  } catch (cause) {
    throw queryFailed(cause);
  }
  if (new Set(names.map((name) => name.toLowerCase())).size < names.length) throw queryFailed();
  return names;
}

/**
 * Reads the table of names, states and versions. It must have exactly the names of the plain list. If a
 * distribution was added or removed in between, it is refused as a whole, since a part would be taken for
 * everything.
 */
export function parseVerbose(text: string, names: readonly string[]): LocalWslDistribution[] {
  const [header, ...rows] = filledLines(text).map((line) => line.trim());
  if (header === undefined || !isHeader(header)) throw queryFailed();
  const found = new Map<string, LocalWslDistribution>();
  // The longest names are tried first, since one name may begin with another.
  const longestFirst = names.toSorted((one, other) => other.length - one.length);
  for (const row of rows) {
    const distribution = parseRow(row, longestFirst);
    if (found.has(distribution.name)) throw queryFailed();
    found.set(distribution.name, distribution);
  }
  if ([...found.values()].filter(({ isDefault }) => isDefault).length > 1) throw queryFailed();
  return names.map((name) => {
    const distribution = found.get(name);
    if (!distribution) throw queryFailed();
    return distribution;
  });
}

const MAX_HEADER_LENGTH = 256;

/**
 * Whether the line is the table's header. Its titles are translated, so it is recognised by its form; a
 * message in its place has another form, or holds numbers or addresses.
 */
function isHeader(line: string): boolean {
  return (
    line.length <= MAX_HEADER_LENGTH &&
    line.split(/\s{2,}|\t+/).length === 3 &&
    !/\d|https?:|wsl\.exe|[<>]/i.test(line)
  );
}

function parseRow(row: string, names: readonly string[]): LocalWslDistribution {
  const isDefault = row.startsWith('*');
  const text = isDefault ? row.slice(1).trimStart() : row;
  const name = names.find(
    (candidate) => text.startsWith(candidate) && /[ \t]/.test(text[candidate.length] ?? ''),
  );
  // The state, between the name and the version, may be any words.
  const version = name && /^[ \t]\s*\S.*[ \t]([12])$/.exec(text.slice(name.length))?.[1];
  if (!name || !version) throw queryFailed();
  return { name, version: version === '1' ? 1 : 2, isDefault };
}

const filledLines = (text: string) => text.split(/\r?\n/).filter((line) => line.trim() !== '');

const queryFailed = (cause?: unknown) => new LocalError('LOCAL_WSL_QUERY_FAILED', { cause });
