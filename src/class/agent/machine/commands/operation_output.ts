/**
 * What running operations on this machine print, for the page that started them. It only ever stands in memory. So far
 * no command writes into it, and no page reads it.
 */
import { CodedError } from '../../../../common/errors';
import { isPlainRecord } from '../../../../rules/records';
import { LocalAgentContextError } from '../../policy/local_errors';
import { invalidInput, requireInteger } from '../calls/request';

interface Room {
  bytes: number;
  chunks: number;
}

/**
 * Beyond these limits, the oldest output is dropped. Chunks are counted as well, since many tiny ones weigh
 * more than their text.
 */
const ROOM_OF_OPERATION: Room = { bytes: 256 * 1024, chunks: 4096 };
const ROOM_OF_DEVICE: Room = { bytes: 8 * 1024 * 1024, chunks: 32_768 };
const MAX_OPERATIONS = 512;
/** Time for the page to fetch the last output after an operation has ended. */
const KEPT_AFTER_END_MS = 60_000;
const CHARACTERS_PER_CHUNK = 1024;
/** The smallest page holds any chunk, so that a reader always gets on. */
const CHARACTERS_PER_PAGE = { least: CHARACTERS_PER_CHUNK, usual: 16_384, most: 65_536 };

interface LocalOperationOwner {
  runId: string;
  operationId: string;
  /** The page document that started the run. */
  ownerKey: string;
  deviceId: string;
  authorizationEpoch: number;
}

type OutputStream = 'stdout' | 'stderr';

interface Chunk {
  sequence: number;
  stream: OutputStream;
  text: string;
  characters: number;
  bytes: number;
  /** Tells which of two operations printed first. */
  order: number;
}

interface Entry {
  owner: LocalOperationOwner;
  chunks: Chunk[];
  bytes: number;
  sequence: number;
  truncated: boolean;
  /** Null while the operation runs. */
  expiresAt: number | null;
  expiry?: NodeJS.Timeout;
}

/** Does nothing once the operation has been finished or dropped: a program's last words may come late. */
interface LocalOutputWriter {
  append(stream: OutputStream, text: string): void;
  finish(truncated?: boolean): void;
}

interface LocalOutputPage {
  schemaVersion: 1;
  runId: string;
  operationId: string;
  chunks: Pick<Chunk, 'sequence' | 'stream' | 'text'>[];
  /** Where the next page begins. */
  nextSequence: number;
  truncated: boolean;
  finished: boolean;
  hasMore: boolean;
  expiresAt: number | null;
}

/** Thrown when there never was such an operation, or its output has gone. */
class LocalOutputExpired extends CodedError<'LOCAL_AGENT_OUTPUT_EXPIRED'> {
  override readonly name = 'LocalOutputExpired';

  constructor() {
    super('LOCAL_AGENT_OUTPUT_EXPIRED', 'LOCAL_AGENT_OUTPUT_EXPIRED');
  }
}

export class LocalOperationOutputStore {
  /** Operations in the order in which they began. */
  private readonly entries = new Map<string, Entry>();
  private order = 0;

  constructor(private readonly now: () => number = Date.now) {}

  /** The caller must have made sure that the owner may act on the device. */
  begin(owner: LocalOperationOwner): LocalOutputWriter {
    this.prune();
    const key = keyOf(owner);
    if (this.entries.has(key)) throw new LocalAgentContextError('LOCAL_AGENT_REQUEST_CONFLICT');
    if (this.entries.size >= MAX_OPERATIONS) {
      const finished = [...this.entries].find(([, { expiresAt }]) => expiresAt !== null);
      if (!finished) throw new LocalAgentContextError('LOCAL_AGENT_LIMIT_EXCEEDED');
      this.remove(finished[0]);
    }
    const entry: Entry = {
      owner: { ...owner },
      chunks: [],
      bytes: 0,
      sequence: 0,
      truncated: false,
      expiresAt: null,
    };
    this.entries.set(key, entry);
    const isOpen = () => this.entries.get(key) === entry && entry.expiresAt === null;
    return {
      append: (stream, text) => {
        if (isOpen()) for (const part of partsOf(text)) this.push(entry, stream, part);
      },
      finish: (truncated = false) => {
        if (!isOpen()) return;
        entry.truncated ||= truncated;
        entry.expiresAt = this.now() + KEPT_AFTER_END_MS;
        entry.expiry = setTimeout(() => this.remove(key), KEPT_AFTER_END_MS).unref();
      },
    };
  }

  /** Reading takes nothing away: the same page can be read again. */
  read(params: unknown, reader: Pick<LocalOperationOwner, 'ownerKey' | 'deviceId'>): LocalOutputPage {
    const { runId, operationId, afterSequence, limitChars } = requirePageRequest(params);
    this.prune();
    const entry = this.entries.get(keyOf({ runId, operationId }));
    if (!entry) throw new LocalOutputExpired();
    if (entry.owner.ownerKey !== reader.ownerKey || entry.owner.deviceId !== reader.deviceId)
      throw new LocalAgentContextError('LOCAL_AGENT_CALLER_INVALID');

    const unread = entry.chunks.filter(({ sequence }) => sequence > afterSequence);
    let left = limitChars;
    const end = unread.findIndex(({ characters }) => {
      left -= characters;
      return left < 0;
    });
    const page = end < 0 ? unread : unread.slice(0, end);
    return {
      schemaVersion: 1,
      runId,
      operationId,
      chunks: page.map(({ sequence, stream, text }) => ({ sequence, stream, text })),
      nextSequence: page.at(-1)?.sequence ?? afterSequence,
      truncated: entry.truncated,
      finished: entry.expiresAt !== null,
      hasMore: page.length < unread.length,
      expiresAt: entry.expiresAt,
    };
  }

  /** Called when a page document has gone. */
  dropOwner(ownerKey: string): void {
    this.drop(({ owner }) => owner.ownerKey === ownerKey);
  }

  /** Called when the agent may no longer act on a device. */
  dropDevice(deviceId: string): void {
    this.drop(({ owner }) => owner.deviceId === deviceId);
  }

  /** Called when a run is deleted. The output of a run that has only ended can still be fetched. */
  dropRun(runId: string): void {
    this.drop(({ owner }) => owner.runId === runId);
  }

  clear(): void {
    this.drop(() => true);
  }

  private prune(): void {
    const now = this.now();
    this.drop(({ expiresAt }) => expiresAt !== null && expiresAt <= now);
  }

  private drop(isOver: (entry: Entry) => boolean): void {
    for (const [key, entry] of this.entries) if (isOver(entry)) this.remove(key);
  }

  private remove(key: string): void {
    clearTimeout(this.entries.get(key)?.expiry);
    this.entries.delete(key);
  }

  private push(entry: Entry, stream: OutputStream, part: Pick<Chunk, 'text' | 'characters'>): void {
    const bytes = Buffer.byteLength(part.text);
    entry.sequence += 1;
    this.order += 1;
    entry.chunks.push({ ...part, sequence: entry.sequence, stream, bytes, order: this.order });
    entry.bytes += bytes;
    makeRoom([entry], ROOM_OF_OPERATION);
    const { deviceId } = entry.owner;
    makeRoom(
      [...this.entries.values()].filter(({ owner }) => owner.deviceId === deviceId),
      ROOM_OF_DEVICE,
    );
  }
}

/** Takes away what was printed first, whichever of the operations it came from. */
function makeRoom(entries: readonly Entry[], room: Room): void {
  let bytes = 0;
  let chunks = 0;
  for (const entry of entries) {
    bytes += entry.bytes;
    chunks += entry.chunks.length;
  }
  while (bytes > room.bytes || chunks > room.chunks) {
    const [first, ...others] = entries.filter((entry) => entry.chunks.length > 0);
    if (!first) return;
    const oldest = others.reduce((found, entry) => (begins(entry) < begins(found) ? entry : found), first);
    const dropped = oldest.chunks.shift()?.bytes ?? 0;
    oldest.bytes -= dropped;
    oldest.truncated = true;
    bytes -= dropped;
    chunks -= 1;
  }
}

const begins = ({ chunks }: Entry) => chunks[0]?.order ?? Number.POSITIVE_INFINITY;

/** Cuts a text into chunks, never within a character that takes two code units. */
function* partsOf(text: string): Generator<Pick<Chunk, 'text' | 'characters'>> {
  let start = 0;
  let characters = 0;
  for (let at = 0; at < text.length; ) {
    at += (text.codePointAt(at) ?? 0) > 0xffff ? 2 : 1;
    characters += 1;
    if (characters < CHARACTERS_PER_CHUNK && at < text.length) continue;
    yield { text: text.slice(start, at), characters };
    start = at;
    characters = 0;
  }
}

const keyOf = ({ runId, operationId }: Pick<LocalOperationOwner, 'runId' | 'operationId'>) =>
  JSON.stringify([runId, operationId]);

function requirePageRequest(params: unknown) {
  const { runId, operationId, afterSequence, limitChars } = isPlainRecord(params) ? params : {};
  const { least, usual, most } = CHARACTERS_PER_PAGE;
  return {
    runId: requireText(runId),
    operationId: requireText(operationId),
    afterSequence: requireInteger(afterSequence, 0, Number.MAX_SAFE_INTEGER),
    limitChars: limitChars === undefined ? usual : requireInteger(limitChars, least, most),
  };
}

function requireText(value: unknown): string {
  if (typeof value !== 'string' || value === '') throw invalidInput();
  return value;
}
