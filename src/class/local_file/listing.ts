import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { dirname } from 'node:path';
import { anySignal } from '../../common/any_signal';
import { lazy } from '../../common/lazy';
import { requireLocalPlatform, requireUuid } from '../../local/checks';
import { LocalError } from '../../local/local_error';
import { localFileErrorCode, normalizeLocalFilePath } from '../../local/path';
import { invalidRequest, requireFields } from '../../local/requests';
import type { ListingPart } from '../../native/operations';
import { isPlainRecord } from '../../rules/records';
import type {
  LocalFileEntry,
  LocalFileListBatch,
  LocalFileLocations,
  LocalFileStateSnapshot,
  LocalFileWarning,
} from '../../types/local_file';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import type { LocalPlatform } from '../../types/local_profile';
import { callerSignal } from '../page_document/caller';
import { requestKey } from './cancelable_requests';
import { type LocalFileDeviceState, localFileState } from './device_state';
import { askFolder, FolderReader } from './folder_reader';
import { readLocations } from './locations';

const MAX_LISTINGS = 4;
const MAX_OPERATIONS = 8;
const MAX_FILTER_LENGTH = 256;
/** If the page doesn't ask for the rest of a listing within this time, it has gone to another folder. */
const IDLE_LIMIT_MS = 30_000;

export interface LocalFilesDependencies {
  /** The signal fires when the page document goes; throws when it has gone already. */
  callerSignal(owner: LocalIpcContext): AbortSignal;
  state: LocalFileDeviceState;
  platform: LocalPlatform;
  idleLimitMs?: number;
}

/** Lists folders for the pages. A page's listings end with the page. */
export class LocalFiles {
  readonly #listings = new Map<string, Listing>();
  /** The newest listing of each page document, which is the folder that the person is in. */
  readonly #newest = new WeakMap<AbortSignal, Listing>();
  #operations = 0;

  constructor(private readonly dependencies: LocalFilesDependencies) {}

  /** Gives the first entries of a folder, or the next ones after a cursor. */
  async list(owner: LocalIpcContext, value: unknown): Promise<LocalFileListBatch> {
    const document = this.dependencies.callerSignal(owner);
    const request = this.#parseRequest(value);
    const key = requestKey(owner, request.requestId);
    const listing =
      request.cursor === undefined
        ? this.#open(key, document, request)
        : this.#continue(key, request, request.cursor);
    try {
      const { entries, warnings, done } = await listing.next();
      if (this.#newest.get(document) === listing) warnings.push(...this.#remember(listing));
      const { requestId, path } = request;
      const cursor = done ? null : listing.rest(this.dependencies.idleLimitMs ?? IDLE_LIMIT_MS);
      if (done) listing.end();
      return { requestId, path, parentPath: parentOf(path), entries, warnings, done, cursor };
    } catch (error) {
      listing.end();
      throw error;
    }
  }

  /** Does nothing if the listing has ended already. */
  cancelList(owner: LocalIpcContext, requestId: unknown): void {
    this.dependencies.callerSignal(owner);
    this.#listings.get(requestKey(owner, requireUuid(requestId)))?.end();
  }

  /** For a link, gives the entry of the link itself. */
  async stat(owner: LocalIpcContext, value: unknown): Promise<LocalFileEntry> {
    const document = this.dependencies.callerSignal(owner);
    const path = normalizeLocalFilePath(value, this.dependencies.platform);
    return this.#operate(() => askFolder('describeNode', path, document));
  }

  async addFavorite(owner: LocalIpcContext, value: unknown): Promise<LocalFileStateSnapshot> {
    const document = this.dependencies.callerSignal(owner);
    const hasName = isPlainRecord(value) && Object.hasOwn(value, 'name');
    const fields = requireFields<string>(value, hasName ? ['path', 'name'] : ['path']);
    const path = normalizeLocalFilePath(fields.path, this.dependencies.platform);
    await this.#operate(() => askFolder('checkFolder', path, document));
    document.throwIfAborted();
    return this.dependencies.state.addFavorite(path, fields.name);
  }

  async getLocations(owner: LocalIpcContext): Promise<LocalFileLocations> {
    const document = this.dependencies.callerSignal(owner);
    const { platform, state } = this.dependencies;
    return this.#operate(() => readLocations({ platform, home: homedir(), state, signal: document }));
  }

  async #operate<T>(work: () => Promise<T>): Promise<T> {
    if (this.#operations >= MAX_OPERATIONS) throw new LocalError('LOCAL_RESOURCE_LIMIT');
    this.#operations += 1;
    try {
      return await work();
    } finally {
      this.#operations -= 1;
    }
  }

  #open(key: string, document: AbortSignal, { path, filter }: ListRequest): Listing {
    if (this.#listings.has(key)) throw new LocalError('LOCAL_REQUEST_CONFLICT');
    if (this.#listings.size >= MAX_LISTINGS) throw new LocalError('LOCAL_RESOURCE_LIMIT');
    const { showHidden } = this.dependencies.state.get().preferences;
    const listing = new Listing({ path, filter, showHidden }, document, () => {
      if (this.#listings.get(key) === listing) this.#listings.delete(key);
    });
    this.#listings.set(key, listing);
    this.#newest.set(document, listing);
    return listing;
  }

  #continue(key: string, { path, filter }: ListRequest, cursor: unknown): Listing {
    const listing = this.#listings.get(key);
    if (!listing) throw new LocalError('LOCAL_LIST_EXPIRED');
    const isSame = listing.request.path === path && listing.request.filter === filter;
    if (!isSame || listing.cursor !== cursor) throw new LocalError('LOCAL_REQUEST_CONFLICT');
    return listing;
  }

  /**
   * Notes the folder as visited, once for each listing. If that fails, the entries are still shown, with a
   * warning.
   */
  #remember(listing: Listing): LocalFileWarning[] {
    if (listing.isRemembered) return [];
    listing.isRemembered = true;
    try {
      this.dependencies.state.remember(listing.request.path);
      return [];
    } catch (error) {
      return [{ path: null, code: localFileErrorCode(error) }];
    }
  }

  #parseRequest(value: unknown): ListRequest {
    const hasCursor = isPlainRecord(value) && Object.hasOwn(value, 'cursor');
    const fields = requireFields<string>(value, [
      'path',
      'requestId',
      'filter',
      ...(hasCursor ? ['cursor'] : []),
    ]);
    const path = normalizeLocalFilePath(fields.path, this.dependencies.platform);
    const requestId = requireUuid(fields.requestId);
    const { filter, cursor = hasCursor ? null : undefined } = fields;
    if (typeof filter !== 'string' || [...filter].length > MAX_FILTER_LENGTH || filter.includes('\0'))
      throw invalidRequest();
    return { path, requestId, filter, cursor };
  }
}

export const localFiles = lazy(
  () =>
    new LocalFiles({
      callerSignal,
      state: localFileState(),
      platform: requireLocalPlatform(process.platform),
    }),
);

interface ListRequest {
  path: string;
  requestId: string;
  filter: string;
  /** Undefined only in the first request of a listing. */
  cursor: unknown;
}

/**
 * A folder that a page reads part by part. The listing ends by itself when the page has gone or doesn't read
 * on.
 */
class Listing {
  /** The page sends this to get the next part; null while a part is being read. */
  cursor: string | null = null;
  isRemembered = false;
  readonly #reader = new FolderReader();
  readonly #end = new AbortController();
  #isOpen = false;
  #idle: NodeJS.Timeout | undefined;

  constructor(
    readonly request: { path: string; filter: string; showHidden: boolean },
    private readonly document: AbortSignal,
    private readonly onEnd: () => void,
  ) {
    document.addEventListener('abort', this.end);
  }

  async next(): Promise<ListingPart> {
    clearTimeout(this.#idle);
    this.cursor = null;
    using signal = anySignal(this.document, this.#end.signal);
    if (this.#isOpen) return await this.#reader.ask('readListing', undefined, signal);
    this.#isOpen = true;
    return await this.#reader.ask('openListing', this.request, signal);
  }

  /** Gives the cursor for the next part, and ends the listing if nobody uses it in time. */
  rest(idleLimitMs: number): string {
    this.#idle = setTimeout(this.end, idleLimitMs).unref();
    this.cursor = randomUUID();
    return this.cursor;
  }

  /** Ends the listing. A request that waits for a part fails at once. */
  readonly end = (): void => {
    if (this.#end.signal.aborted) return;
    this.#end.abort(this.document.reason ?? new LocalError('LOCAL_OPERATION_CANCELED'));
    clearTimeout(this.#idle);
    this.document.removeEventListener('abort', this.end);
    void this.#reader.release();
    this.onEnd();
  };
}

/** Null for a root. */
function parentOf(path: string): string | null {
  const parent = dirname(path);
  return parent === path ? null : parent;
}
