/**
 * Takes out the cells below a heading that names secrets. Browsers and password managers write all that they
 * have saved into such a table, and its file can have any name.
 */

const SECRET_NAME =
  /(?:password|passwd|passphrase|secret|token|totp|otpauth|(?:api|access|private)[-_ ]?key|密码|密碼|口令|密钥|密鑰|令牌)$|^(?:pass|pwd)$/i;
/** Lists in sentences and in code have blanks or other signs beside their names. */
const COLUMN_NAME = /^[\p{L}_][\p{L}\p{N}_. -]{0,63}$/u;
const MAX_HEADING_CHARS = 2000;
/** A line of a query ends like a heading, too. */
const QUERY = /^\w+ /;
/** What a search puts before a line. */
const LINE_NUMBER = /^(?:\/.*?:)?\d+:/;
/** A cell for each sign that can stand between two. Within quotes it may hold that sign, and ends of lines. */
const CELLS: readonly (readonly [sign: string, cell: RegExp])[] = [',', ';', '\t'].map((sign) => [
  sign,
  new RegExp(`"([^"]*(?:""[^"]*)*)"[^${sign}\\n]*|[^${sign}\\r\\n]*`, 'y'),
]);

interface Heading {
  line: string;
  sign: string;
  cell: RegExp;
  width: number;
  secret: readonly number[];
}

/** Gives the text from `from` on, where what stands ahead of that may be the heading. */
export function redactSecretColumns(text: string, mark: string, from = 0): string {
  let redacted = '';
  let kept = from;
  let heading: Heading | undefined;
  let isWholeText = false;
  for (let at = 0; at < text.length; ) {
    const end = text.indexOf('\n', at) + 1 || text.length;
    const line = text.slice(at, end).trim();
    const other = readHeading(line);
    if (!heading || line === '' || (other && other.width !== heading.width)) {
      isWholeText = at === 0;
      heading = other;
      at = end;
      continue;
    }
    if (line === heading.line) {
      at = end;
      continue;
    }
    const row = readRow(text, at, heading);
    // A table that begins with its text fills it, so that a row with a sign too many is still one.
    if (!isWholeText && row.cells.length !== heading.width) {
      heading = undefined;
      continue;
    }
    for (const { start, value } of heading.secret.flatMap((place) => row.cells[place] ?? [])) {
      const end = start + value.length;
      if (value === '' || value === mark || end <= from) continue;
      redacted += text.slice(kept, Math.max(start, from)) + mark;
      kept = end;
    }
    at = row.end;
  }
  return redacted + text.slice(kept);
}

function readHeading(line: string): Heading | undefined {
  if (line.length > MAX_HEADING_CHARS) return undefined;
  const names = line.replace(LINE_NUMBER, '');
  if (QUERY.test(names)) return undefined;
  for (const [sign, cell] of CELLS) {
    const columns = names.split(sign).map((name) => name.replace(/^"(.*)"$/, '$1'));
    if (columns.length < 2 || !columns.every((name) => COLUMN_NAME.test(name))) continue;
    const secret = columns.flatMap((name, place) => (SECRET_NAME.test(name) ? place : []));
    return secret.length > 0 ? { line, sign, cell, width: columns.length, secret } : undefined;
  }
  return undefined;
}

/** Reads the cells of a row, and where the next one begins. */
function readRow(text: string, from: number, { sign, cell }: Heading) {
  const cells: { start: number; value: string }[] = [];
  for (let at = from; ; ) {
    cell.lastIndex = at;
    const [all = '', quoted] = cell.exec(text) ?? [];
    cells.push(quoted === undefined ? { start: at, value: all } : { start: at + 1, value: quoted });
    at += all.length;
    if (text[at] !== sign) return { cells, end: text.indexOf('\n', at) + 1 || text.length };
    at += 1;
  }
}
