/*
 * Keeps one record per device with preferences, the current folder, favorites, recent folders and
 * views per folder. A change takes a copy of the state from `DeviceRecord`, edits it and writes
 * the whole record back. Requests and stored records go through the same checks for names, views
 * and preferences, so tightening one of these can make existing records unreadable. Folders are
 * compared by the key of their path, while the path itself is stored.
 */
import { randomUUID } from 'node:crypto';
import { posix, win32 } from 'node:path';
import { lazy } from '../../common/lazy';
import { requireLocalPlatform, requireLocalRecord, requireUuid } from '../../local/checks';
import { LocalError } from '../../local/local_error';
import { localFilePathKey, normalizeLocalFilePath } from '../../local/path';
import {
  invalidRequest,
  requireBoolean,
  requireFields,
  requireOneOf,
  requireWholeNumber,
} from '../../local/requests';
import { isPlainRecord } from '../../rules/records';
import type {
  LocalFileDirectoryView,
  LocalFileFavorite,
  LocalFilePreferences,
  LocalFileRecentDirectory,
  LocalFileStateSnapshot,
} from '../../types/local_file';
import type { LocalPlatform } from '../../types/local_profile';
import { type DeviceDocument, DeviceRecord, requireDeviceDocument } from './device_document';

/**
 * A full list of favorites refuses another one, while recent folders and views drop their oldest
 * entries. A stored list above its limit counts as damaged, so lowering a number here can make
 * existing records unreadable.
 */
const MAX_FAVORITES = 100;
const MAX_RECENT = 30;
const MAX_VIEWS = 500;
const MAX_NAME_LENGTH = 128;

const VIEWS = ['list', 'compact', 'grid'] as const;

const PREFERENCES: LocalFilePreferences = {
  defaultView: 'list',
  showHidden: false,
  showExtensions: true,
  rememberDirectoryView: true,
  defaultDeleteMode: 'trash',
  searchDepth: 12,
  searchConcurrency: 4,
  searchResultLimit: 500,
};
/**
 * A name added to `PREFERENCES` is required in requests and records alike. Unless it is in
 * `LATER_PREFERENCES` too, records stored before it are refused.
 */
const PREFERENCE_NAMES = Object.keys(PREFERENCES) as (keyof LocalFilePreferences)[];
/** Preferences that are missing in records of earlier versions. */
const LATER_PREFERENCES = [
  'defaultDeleteMode',
  'searchDepth',
  'searchConcurrency',
  'searchResultLimit',
] as const;

const NEW_DEVICE: LocalFileStateSnapshot = {
  preferences: PREFERENCES,
  currentPath: null,
  favorites: [],
  recentDirectories: [],
  directoryViews: [],
};

/**
 * The folders and views that this device remembers. All calls are synchronous, so none sees another one half
 * done.
 */
export class LocalFileDeviceState {
  readonly #record: DeviceRecord<LocalFileStateSnapshot>;

  constructor(
    document: DeviceDocument,
    private readonly platform: LocalPlatform,
  ) {
    // Runs at the first read, not here, so a damaged record doesn't stop the object from being
    // built.
    const parse = (value: unknown) => this.#parseStored(value);
    this.#record = new DeviceRecord(document, 'localFile', parse, NEW_DEVICE);
  }

  get(): LocalFileStateSnapshot {
    return this.#record.read();
  }

  updatePreferences(value: unknown): LocalFileStateSnapshot {
    const state = this.get();
    return this.#record.write({ ...state, preferences: parseLocalFilePreferences(value) });
  }

  /** Does nothing while the person wants one view for all folders. */
  setDirectoryView(value: unknown): LocalFileStateSnapshot {
    const fields = requireFields(value, ['path', 'view']);
    const entry = { path: this.#path(fields.path), view: requireOneOf(fields.view, VIEWS) };
    // The request has been checked by now, so a wrong path or view is refused even while
    // remembering is off.
    const state = this.get();
    if (!state.preferences.rememberDirectoryView) return state;
    const directoryViews = this.#putFirst(entry, state.directoryViews, MAX_VIEWS);
    return this.#record.write({ ...state, directoryViews });
  }

  /** Notes that the folder was just listed. */
  remember(path: string): void {
    // The path is stored as given. It has to be normalized already, because the next start parses
    // it again and refuses the whole record if, for instance, it is relative.
    const state = this.get();
    const entry = { path, visitedAt: Date.now() };
    const recentDirectories = this.#putFirst(entry, state.recentDirectories, MAX_RECENT);
    this.#record.write({ ...state, currentPath: path, recentDirectories });
  }

  /** Adds a folder that can be read. A folder that is a favorite already keeps its name and its place. */
  addFavorite(path: string, name?: unknown): LocalFileStateSnapshot {
    const state = this.get();
    const label = name === undefined ? this.#nameOf(path) : requireDisplayName(name);
    // Comes before the limit, so that adding a known folder still succeeds when the list is full.
    if (state.favorites.some((favorite) => this.#key(favorite) === this.#key({ path }))) return state;
    if (state.favorites.length >= MAX_FAVORITES) throw new LocalError('LOCAL_RESOURCE_LIMIT');
    const favorites = [...state.favorites, { id: randomUUID(), path, name: label }];
    return this.#record.write({ ...state, favorites });
  }

  renameFavorite(value: unknown): LocalFileStateSnapshot {
    const fields = requireFields(value, ['id', 'name']);
    const id = requireUuid(fields.id);
    const name = requireDisplayName(fields.name);
    const state = this.get();
    // Changes the copy that `get` gave, so if the write fails, the remembered state is untouched.
    requireFavorite(state, id).favorite.name = name;
    return this.#record.write(state);
  }

  /** Moves a favorite one place up or down. At the end of the list it stays where it is. */
  moveFavorite(value: unknown): LocalFileStateSnapshot {
    const fields = requireFields(value, ['id', 'offset']);
    const id = requireUuid(fields.id);
    if (fields.offset !== -1 && fields.offset !== 1) throw invalidRequest();
    const state = this.get();
    const { favorite, index } = requireFavorite(state, id);
    const neighbour = state.favorites[index + fields.offset];
    if (!neighbour) return state;
    state.favorites[index + fields.offset] = favorite;
    state.favorites[index] = neighbour;
    return this.#record.write(state);
  }

  removeFavorite(value: unknown): LocalFileStateSnapshot {
    const id = requireUuid(value);
    const state = this.get();
    const favorites = state.favorites.filter((favorite) => favorite.id !== id);
    return this.#record.write({ ...state, favorites });
  }

  /**
   * Removes an older entry of the same folder before adding the new one, so the newest spelling
   * wins. With 30 recent folders, a new one makes 31 and the last is cut, while a known one leaves
   * 30.
   */
  #putFirst<T extends { path: string }>(entry: T, list: T[], limit: number): T[] {
    const others = list.filter((other) => this.#key(other) !== this.#key(entry));
    return [entry, ...others].slice(0, limit);
  }

  #path(value: unknown): string {
    return normalizeLocalFilePath(value, this.platform);
  }

  #key({ path }: { path: string }): string {
    return localFilePathKey(path, this.platform);
  }

  /** A root has no name, so its path is shown. */
  #nameOf(path: string): string {
    const { basename } = this.platform === 'win32' ? win32 : posix;
    // For `/` the basename is empty and the path steps in. A folder named by blanks alone has a
    // basename but nothing after `trim`, so it is called `/`.
    const name = (basename(path) || path).replace(CONTROL, ' ').trim() || '/';
    // Spreading splits by code points, so the cut can't leave half a surrogate pair.
    return [...name].slice(0, MAX_NAME_LENGTH).join('');
  }

  /**
   * Whatever is thrown here reaches the caller as `LOCAL_STATE_INVALID`, since `DeviceRecord`
   * replaces the error.
   */
  #parseStored(value: unknown): LocalFileStateSnapshot {
    const stored = requireLocalRecord(
      value,
      ['schemaVersion', ...(Object.keys(NEW_DEVICE) as (keyof LocalFileStateSnapshot)[])],
      'LOCAL_STATE_INVALID',
    );
    if (stored.schemaVersion !== 1) throw invalidRequest();
    const favorites = this.#parseList(stored.favorites, MAX_FAVORITES, ['id', 'path', 'name'], (fields) => ({
      id: requireUuid(fields.id),
      path: this.#path(fields.path),
      name: requireDisplayName(fields.name),
    })) satisfies LocalFileFavorite[];
    // `#parseList` looks for equal paths only. Equal ids would make renaming and moving hit the
    // first one and removing hit both.
    if (new Set(favorites.map(({ id }) => id)).size < favorites.length) throw invalidRequest();
    return {
      preferences: parseLocalFilePreferences(withLaterPreferences(stored.preferences)),
      currentPath: stored.currentPath === null ? null : this.#path(stored.currentPath),
      favorites,
      recentDirectories: this.#parseList(
        stored.recentDirectories,
        MAX_RECENT,
        ['path', 'visitedAt'],
        (fields): LocalFileRecentDirectory => ({
          path: this.#path(fields.path),
          visitedAt: requireWholeNumber(fields.visitedAt, 0, Number.MAX_SAFE_INTEGER),
        }),
      ),
      directoryViews: this.#parseList(
        stored.directoryViews,
        MAX_VIEWS,
        ['path', 'view'],
        (fields): LocalFileDirectoryView => ({
          path: this.#path(fields.path),
          view: requireOneOf(fields.view, VIEWS),
        }),
      ),
    };
  }

  /** Refuses a list that holds the same folder twice. */
  #parseList<K extends string, T extends { path: string }>(
    value: unknown,
    limit: number,
    fields: readonly K[],
    parse: (entry: Record<K, unknown>) => T,
  ): T[] {
    if (!Array.isArray(value) || value.length > limit) throw invalidRequest();
    const list = value.map((entry) => parse(requireLocalRecord(entry, fields, 'LOCAL_STATE_INVALID')));
    // Compared by key, so on Windows two spellings that differ in letter case count as one folder.
    if (new Set(list.map((entry) => this.#key(entry))).size < list.length) throw invalidRequest();
    return list;
  }
}

export const localFileState = lazy(
  () => new LocalFileDeviceState(requireDeviceDocument(), requireLocalPlatform(process.platform)),
);

/**
 * Takes the whole set, not single changes. Deleting for good is no accepted default, only `trash`
 * or `ask`.
 */
export function parseLocalFilePreferences(value: unknown): LocalFilePreferences {
  const fields = requireFields(value, PREFERENCE_NAMES);
  return {
    defaultView: requireOneOf(fields.defaultView, VIEWS),
    showHidden: requireBoolean(fields.showHidden),
    showExtensions: requireBoolean(fields.showExtensions),
    rememberDirectoryView: requireBoolean(fields.rememberDirectoryView),
    defaultDeleteMode: requireOneOf(fields.defaultDeleteMode, ['trash', 'ask']),
    searchDepth: requireWholeNumber(fields.searchDepth, 1, 64),
    searchConcurrency: requireWholeNumber(fields.searchConcurrency, 1, 16),
    searchResultLimit: requireWholeNumber(fields.searchResultLimit, 50, 5000),
  };
}

function withLaterPreferences(value: unknown): unknown {
  if (!isPlainRecord(value)) return value;
  const later = LATER_PREFERENCES.map((name) => [name, PREFERENCES[name]]);
  // Stored values come last and win: a record with `searchDepth` 64 and no `searchConcurrency`
  // keeps 64 and gets 4.
  return { ...Object.fromEntries(later), ...value };
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
const CONTROL = /[\0-\x1f\x7f]/g;

/** Gives the name without blanks at its ends. */
function requireDisplayName(value: unknown): string {
  // `search` ignores the `lastIndex` of a global pattern, where `test` would start from it and
  // could miss a match. A line break at the end is refused, not trimmed, as this comes before
  // `trim`.
  if (typeof value !== 'string' || value.search(CONTROL) >= 0) throw invalidRequest();
  const name = value.trim();
  if (name === '' || [...name].length > MAX_NAME_LENGTH) throw invalidRequest();
  return name;
}

/**
 * Gives the object inside the passed state, not a copy, which `renameFavorite` relies on. Without
 * a match the index is -1, which makes `favorite` undefined.
 */
function requireFavorite({ favorites }: LocalFileStateSnapshot, id: string) {
  const index = favorites.findIndex((favorite) => favorite.id === id);
  const favorite = favorites[index];
  if (!favorite) throw new LocalError('LOCAL_FILE_NOT_FOUND');
  return { favorite, index };
}
