/** Reads the update feed: a signed record that names the newest release, and the release itself. */
import { createHash, createPublicKey, verify } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { Readable, Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import { isPlainRecord } from '../../rules/records';

/** A service that sends nothing for this long won't go on. A large file may take longer in all. */
const SILENCE_LIMIT_MS = 30_000;
const DIGEST = /^[0-9a-f]{128}$/;
/**
 * Only a plain file name is allowed, so that it can't lead out of the feed, or out of the download folder.
 */
const FILE_NAME = /^[\w][\w.-]*$/;

export interface FeedRelease {
  version: string;
  file: string;
  size: number;
  sha512: string;
}

/** The text that the release's signature is made for. */
export function signedText({ version, file, size, sha512 }: FeedRelease): string {
  return [version, file, size, sha512].join('\n');
}

/**
 * Reads the newest release. Downloaded code is run, so a record that isn't signed with the maker's key is
 * refused.
 */
export async function readFeed(feed: string, platform: string, publicKey: string): Promise<FeedRelease> {
  // Before a person has logged in to a hotel's network, every address answers with the login page, which is
  // no JSON.
  const record: unknown = await request(`${feed}/latest-${platform}.json`, (response) =>
    response.json().catch(() => null),
  );
  if (!isSignedRelease(record)) throw new Refusal(say('UPDATE_UNREADABLE'));
  const signature = Buffer.from(record.signature, 'base64');
  if (!verify(null, Buffer.from(signedText(record)), createPublicKey(publicKey), signature)) {
    throw new Refusal(say('UPDATE_SIGNATURE_INVALID'));
  }
  return record;
}

/** Downloads a release, and deletes it if it isn't what the record promises. */
export async function download(
  feed: string,
  release: FeedRelease,
  target: string,
  onProgress: (percent: number) => void,
): Promise<void> {
  const hash = createHash('sha512');
  let received = 0;
  try {
    await request(`${feed}/${release.file}`, async ({ body }, heard) => {
      if (!body) throw new Refusal(say('UPDATE_EMPTY'));
      const check = new Transform({
        transform(chunk: Buffer, _encoding, done) {
          heard();
          received += chunk.length;
          hash.update(chunk);
          onProgress(Math.min(100, (received / release.size) * 100));
          done(received > release.size ? new Refusal(say('UPDATE_WRONG_SIZE')) : null, chunk);
        },
      });
      await pipeline(Readable.fromWeb(body as ReadableStream), check, createWriteStream(target));
    });
    if (hash.digest('hex') !== release.sha512) throw new Refusal(say('UPDATE_DAMAGED'));
  } catch (error) {
    await rm(target, { force: true });
    throw error instanceof TypeError ? connectionError(say('UPDATE_INTERRUPTED'), error) : error;
  }
}

/** Gives what `read` makes of the answer. `heard` has to be called for each piece that arrives. */
async function request<T>(
  address: string,
  read: (response: Response, heard: () => void) => Promise<T>,
): Promise<T> {
  const limit = new AbortController();
  const silence = setTimeout(() => limit.abort(new Refusal(say('UPDATE_SILENT'))), SILENCE_LIMIT_MS);
  try {
    const response = await fetch(address, { signal: limit.signal }).catch((error: unknown) => {
      throw connectionError(say('UPDATE_UNREACHABLE'), error);
    });
    if (!response.ok) throw new Refusal(say('UPDATE_HTTP_FAILED', { status: response.status }));
    return await read(response, () => silence.refresh());
  } finally {
    clearTimeout(silence);
  }
}

/** The error for a lost connection names no reason; its cause does. */
function connectionError(text: string, error: unknown): Error {
  return new Refusal(`${text}：${reasonOf((error as Error).cause ?? error)}`, { cause: error });
}

function isSignedRelease(value: unknown): value is FeedRelease & { signature: string } {
  if (!isPlainRecord(value)) return false;
  const { version, file, size, sha512, signature } = value;
  return (
    typeof version === 'string' &&
    typeof file === 'string' &&
    FILE_NAME.test(file) &&
    Number.isSafeInteger(size) &&
    typeof sha512 === 'string' &&
    DIGEST.test(sha512) &&
    typeof signature === 'string'
  );
}
