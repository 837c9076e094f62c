/**
 * Without a UTF-8 locale bash takes the bytes of typed Chinese for keys of its own: behind `rm -r`, a typed
 * name once became the folder that the command before had named. So a server is asked which locales it has,
 * and its shells are given one.
 */
import { isDeepStrictEqual } from 'node:util';
import type { Client } from 'ssh2';
import { common } from '../../common/common';
import { sha256 } from '../../common/digest';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { askServer } from './ask_server';

/** What makes typed Chinese safe in the shells of a server. */
export interface Remedy {
  /** The command that mends a shell that is already open. */
  command: string;
  /** The value of `LC_CTYPE` that a new shell is given; missing where that doesn't help. */
  locale?: string;
}

/**
 * Run in the way in which such a shell may have to be started, so that a restricted login that refuses it
 * gets no such shell.
 */
const QUESTION = `exec sh -lc 'echo "charmap=$(locale charmap) $LC_ALL"; locale -a'`;
/** The first shell on a server waits for the answer, but not for start files that hang. */
const FIRST_LIMIT_MS = 3000;
const LATER_LIMIT_MS = 60_000;

/** Places that have answered since the program was started. */
const askedPlaces = new Set<string>();

/**
 * Gives null where nothing is wrong or the server doesn't say. The server is asked only if no answer is kept.
 */
export async function findRemedy(client: Client, place: string, stop: AbortSignal): Promise<Remedy | null> {
  const kept = readKept(place);
  if (kept !== undefined) return kept;
  const remedy = (await ask(client, place, FIRST_LIMIT_MS)) ?? null;
  if (!stop.aborted) keep(place, remedy);
  return remedy;
}

/**
 * Asks again and keeps the answer for the next shell, since a server may have been set up anew. Call this
 * behind an open shell, where nobody waits for it.
 */
export async function checkRemedy(client: Client, place: string): Promise<void> {
  if (askedPlaces.has(place)) return;
  askedPlaces.add(place);
  const remedy = await ask(client, place, LATER_LIMIT_MS);
  if (remedy !== undefined) keep(place, remedy);
}

/**
 * Undefined without an answer: a login that may run no commands, or none beside its shell, still gets the
 * shell.
 */
async function ask(client: Client, place: string, limitMs: number): Promise<Remedy | null | undefined> {
  try {
    const remedy = remedyFrom(await askServer(client, QUESTION, limitMs));
    if (remedy !== undefined) askedPlaces.add(place);
    return remedy;
  } catch {
    return undefined;
  }
}

function remedyFrom(answer: string): Remedy | null | undefined {
  const [, charmap, fixed] = /^charmap=(\S*) (.*)$/m.exec(answer) ?? [];
  if (charmap === undefined) return undefined;
  // Systems without the program `locale` know nothing but UTF-8.
  if (charmap === '' || charmap === 'UTF-8') return null;
  const locales = answer.split('\n').filter((name) => /^[\w-]+\.utf-?8$/i.test(name));
  // C and English come first: other languages may have rules of their own, as for what is an "I".
  const locale = [/^C\./, /^en_/, /./].flatMap((kind) => locales.filter((name) => kind.test(name)))[0];
  if (!locale) return { command: "bind 'set convert-meta off' 'set output-meta on'" };
  // `LC_ALL` outweighs all other variables, and the start files would set it again in a new shell.
  if (fixed) return { command: `export LC_ALL=${locale}` };
  return { command: `export LC_CTYPE=${locale}`, locale };
}

const pathOf = (place: string) => `typedText.${sha256(place)}`;

const readKept = (place: string) => common.deviceStore?.get<Remedy | null | undefined>(pathOf(place));

/**
 * Kept in memory until the program ends, since writing could wait for a busy disk, and every terminal with
 * it. After a crash the server is asked again.
 */
function keep(place: string, remedy: Remedy | null): void {
  if (isDeepStrictEqual(readKept(place), remedy)) return;
  common.deviceStore?.note(pathOf(place), remedy);
  writeAtQuit();
}

const writeAtQuit = lazy(() => onQuit('answers of servers', () => common.deviceStore?.flush()));
