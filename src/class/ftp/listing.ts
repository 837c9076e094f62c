/** Directory listings as the page shows them: in the page's order, with times of this machine. */
import { posix } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { type FileInfo, FTPError } from 'basic-ftp';
import { localTime } from '../../common/local_time';
import type { FtpEntry } from '../../types/ftp_session';
import { fileRefusal } from '../remote_path';
import type { FtpCommands } from './commands';
import { FtpRefusal } from './refusals';
import { MINUTE_MS, ZONE_MINUTES, zoneOf } from './server_zone';
import type { FtpLine } from './sessions';

/** So many entries are read at once. Terminals get their turn in between. */
const ENTRIES_AT_ONCE = 500;
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
/** A date with the time of day, and mostly without a year. */
const TIME_OF_DAY = /^(?:[A-Z][a-z]{2}\s+\d{1,2}|\d\d-\d\d-\d{2,4})\s+\d{1,2}:\d{2}/;
/** A date as Windows servers list it: month, day and year, and a time of twelve hours or of 24. */
const WINDOWS_DATE = /^\s*(\d\d)-(\d\d)-(\d{4}|\d\d)\s+(\d\d):(\d\d)([AP]M)?/i;
/** Two digits of a year from here on belong to the last century. */
const LAST_CENTURY = 70;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** No place on earth is further from UTC. */
const MAX_OFFSET_MINUTES = 14 * 60;
/**
 * So many years are tried for a date without one. It may be a 29 February, and the last one lies at most so
 * far back.
 */
const MAX_YEARS_BACK = 8;

/** The replies to a request for a directory that isn't there. */
const NO_SUCH_DIRECTORY = [450, 550];

const { compare } = new Intl.Collator('zh', { sensitivity: 'base' });
const CHINESE = /[\u4e00-\u9fa5]/;

export async function listEntries(line: FtpLine, path: string): Promise<FtpEntry[]> {
  return line.inTurn(async (commands) => {
    const found = await commands.list(path).catch(async (error) => {
      // The server only says that it can't go there, also when the path is that of a file.
      const there =
        error instanceof FTPError && path ? await commands.find(path).catch(() => undefined) : undefined;
      throw there?.isFile ? fileRefusal(path) : error;
    });
    const offset = await offsetOf(commands, path, found);
    const zone = zoneOf(commands.place);
    const entries: FtpEntry[] = [];
    for (let start = 0; start < found.length; start += ENTRIES_AT_ONCE) {
      const piece = found.slice(start, start + ENTRIES_AT_ONCE);
      // Each piece is sorted here, since sorting all at the end is quick if the pieces are in order.
      entries.push(...inOrder(piece.map((info) => toEntry(info, offset, zone))));
      await setImmediate();
    }
    return inOrder(entries);
  });
}

/** Gives the entries of a directory by their names; none where there is no directory yet. */
export async function namesIn(line: FtpLine, directory: string): Promise<Map<string, FileInfo>> {
  try {
    const entries = await line.inTurn((commands) => commands.list(directory));
    return new Map(entries.map((entry) => [entry.name, entry]));
  } catch (error) {
    if (error instanceof FtpRefusal && NO_SUCH_DIRECTORY.includes(error.code ?? 0)) return new Map();
    throw error;
  }
}

/** Gives the minutes by which the server's listings run ahead of its exact times. */
async function offsetOf(commands: FtpCommands, directory: string, found: FileInfo[]): Promise<number> {
  commands.listingOffset ??= await findOffset(commands, directory, found);
  return commands.listingOffset ?? 0;
}

/** Tells when a file was changed last, in milliseconds since 1970; NaN where the server doesn't tell. */
export async function changedAt(commands: FtpCommands, path: string): Promise<number> {
  return timeOf((await commands.modifiedAt(path)) ?? '') - zoneOf(commands.place) * MINUTE_MS;
}

/**
 * Gives a function that tells when an entry was changed last, in milliseconds since 1970. If the listing tells only the
 * minute or the day, its beginning counts; infinity where the listing tells nothing. With a zone of 0 the times are as the
 * server tells them.
 */
export async function timesIn(
  commands: FtpCommands,
  directory: string,
  found: FileInfo[],
  zone = zoneOf(commands.place),
): Promise<(info: FileInfo) => number> {
  const listingOffset = await offsetOf(commands, directory, found);
  const offset = Math.round(listingOffset / ZONE_MINUTES) * ZONE_MINUTES + zone;
  return ({ modifiedAt, rawModifiedAt }) => {
    const exact = modifiedAt?.getTime();
    if (exact !== undefined && !Number.isNaN(exact)) return exact - zone * MINUTE_MS;
    const isTimeOfDay = rawModifiedAt.includes(':');
    return momentOf(rawModifiedAt, isTimeOfDay ? offset : 0, Date.now()) ?? Number.POSITIVE_INFINITY;
  };
}

/** The zone says how far the server's exact times are ahead of UTC, and the offset, how far listed dates are ahead of these. */
function toEntry(info: FileInfo, offset: number, zone: number): FtpEntry {
  const { name, type, size, permissions, user, group, link, rawModifiedAt } = info;
  const entry = { name, type, size, permissions, user, group, link, rawModifiedAt };
  const exact = new Date((info.modifiedAt?.getTime() ?? Number.NaN) - zone * MINUTE_MS);
  if (Number.isNaN(exact.getTime())) {
    return { ...entry, updateTime: listedTime(rawModifiedAt, offset + zone) };
  }
  return { ...entry, modifiedAt: exact.toISOString(), updateTime: localTime(exact) };
}

/**
 * Puts entries in the order of the page: links, directories, files, with Chinese names after the others. Entries of one
 * name stay as the server has them.
 */
export function inOrder<T extends { name: string; type: number }>(entries: T[]): T[] {
  const chinese = new Set(entries.filter(({ name }) => CHINESE.test(name)));
  return entries.toSorted(
    (one, other) =>
      other.type - one.type ||
      Number(chinese.has(one)) - Number(chinese.has(other)) ||
      compare(one.name, other.name),
  );
}

/**
 * Finds out how far the times of listings are from the exact times of single files: listings have the server's local
 * time, while exact times mostly are in UTC. Undefined as long as no file with a time of day was listed. Where the
 * server refuses to tell, the times count as exact.
 */
async function findOffset(
  commands: FtpCommands,
  directory: string,
  entries: FileInfo[],
): Promise<number | undefined> {
  const sample = entries.find(({ isFile, rawModifiedAt }) => isFile && TIME_OF_DAY.test(rawModifiedAt));
  if (!sample) return undefined;
  try {
    const reply = await commands.send(`MDTM ${posix.join(directory, sample.name)}`);
    return offsetBetween(sample.rawModifiedAt, reply.message.slice(4));
  } catch (error) {
    if (error instanceof FTPError) return 0;
    throw error;
  }
}

/** A text that tells one version of a file from another by its size and time, as the listing has them. */
export const listedAs = ({ size, rawModifiedAt }: FileInfo): string => `${size} ${rawModifiedAt}`;

/** Gives the milliseconds since 1970 for a text "YYYYMMDDHHmmss" in UTC; NaN for any other text. */
export function timeOf(exact: string): number {
  const [, year = Number.NaN, month = 1, day, hour, minute, second] =
    /^\s*(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)/.exec(exact)?.map(Number) ?? [];
  return Date.UTC(year, month - 1, day, hour, minute, second);
}

/** Gives the minutes by which the date of a listing is ahead of the same time as "YYYYMMDDHHmmss" in UTC. */
export function offsetBetween(listed: string, exact: string): number {
  const time = timeOf(exact);
  if (Number.isNaN(time)) return 0;
  const year = new Date(time).getUTCFullYear();
  // Around New Year the listing may be a year further, or behind.
  const offsets = [year - 1, year, year + 1]
    .map((one) => Math.trunc((readDate(listed, one) - time) / MINUTE_MS))
    .filter((offset) => Math.abs(offset) <= MAX_OFFSET_MINUTES);
  return offsets[0] ?? 0;
}

/**
 * Gives the date of a listing in the time of this machine. The server runs ahead of UTC by `offset` minutes.
 * Null when the date can't be read.
 */
export function listedTime(listed: string, offset: number, now = Date.now()): string | null {
  const time = momentOf(listed, offset, now);
  if (time === null) return null;
  const text = localTime(new Date(time));
  return listed.includes(':') ? text : text.slice(0, 'YYYY-MM-DD'.length);
}

function momentOf(listed: string, offset: number, now: number): number | null {
  const thisYear = new Date(now).getUTCFullYear();
  // A date without a year means the last such day. A file from a few hours ahead is not a year old: the clocks differ.
  for (let year = thisYear + 1; year >= thisYear - MAX_YEARS_BACK; year -= 1) {
    const time = readDate(listed, year) - offset * MINUTE_MS;
    const isLater = time > now + DAY_MS && listed.includes(':');
    if (!isLater && !Number.isNaN(time)) return time;
  }
  return null;
}

function readWindowsDate([, month, day, year = '', hour, minute, half]: RegExpExecArray): number {
  const century = year.length === 4 ? 0 : Number(year) < LAST_CENTURY ? 2000 : 1900;
  const hours = half ? (Number(hour) % 12) + (half.toUpperCase() === 'PM' ? 12 : 0) : Number(hour);
  return Date.UTC(century + Number(year), Number(month) - 1, Number(day), hours, Number(minute));
}

/**
 * Reads "Mar 3 14:05" in the given year, or a date with its own year, as if it were UTC; NaN for any other
 * text.
 */
function readDate(listed: string, year: number): number {
  const windowsDate = WINDOWS_DATE.exec(listed);
  if (windowsDate) return readWindowsDate(windowsDate);
  const parts = /^\s*([A-Z][a-z]{2})\s+(\d{1,2})\s+(?:(\d{1,2}):(\d{2})|(\d{4}))/.exec(listed);
  const month = MONTHS.indexOf(parts?.[1] ?? '');
  if (!parts || month < 0) return Number.NaN;
  const [, , day, hour = 0, minute = 0, ownYear = year] = parts;
  const date = new Date(Date.UTC(Number(ownYear), month, Number(day), Number(hour), Number(minute)));
  // Not every year has a 29 February.
  return date.getUTCMonth() === month ? date.getTime() : Number.NaN;
}
