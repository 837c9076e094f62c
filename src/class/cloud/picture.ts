import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';

/** Far more than a portrait needs, and little enough for the page to keep. */
const MOST_BYTES = 4 * 1024 * 1024;
const LIMIT_MS = 30_000;

/** Loads a picture from the web and gives it as a data address. */
export async function loadPicture(address: string): Promise<string> {
  try {
    const response = await fetch(address, { signal: AbortSignal.timeout(LIMIT_MS) });
    // The type isn't checked: the page finds out when it draws the picture.
    const type = /^image\/[\w.+-]+/.exec(response.headers.get('content-type') ?? '')?.[0] ?? 'image/png';
    return `data:${type};base64,${(await readAll(response)).toString('base64')}`;
  } catch (error) {
    throw new Refusal(say('PICTURE_UNREADABLE', { reason: reasonOf((error as Error).cause ?? error) }), {
      cause: error,
    });
  }
}

async function readAll({ body }: Response): Promise<Buffer> {
  const parts: Uint8Array[] = [];
  let length = 0;
  for await (const part of body ?? []) {
    length += part.length;
    if (length > MOST_BYTES) throw new Error(say('FILE_TOO_LARGE'));
    parts.push(part);
  }
  return Buffer.concat(parts);
}
