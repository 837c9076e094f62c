/*
 * Turns one HTTP request for a picture into a response. Method and origin are tested before the
 * picture is looked up, and the lookup comes before the preflight answer, so an unknown address
 * fails for OPTIONS too. Later steps add to one shared set of headers, which the empty answers
 * also carry.
 */
import { localFileErrorCode } from '../../../local/path';
import type { LocalErrorCode } from '../../../types/local_error_code';
import { byteRange } from './byte_range';
import type { ServedPicture } from './served_picture';

/** Finds the picture at an address, and throws if its file has changed. */
export type FindPicture = (url: string) => Promise<ServedPicture>;

const STATUS: Partial<Record<LocalErrorCode, number>> = {
  LOCAL_CALLER_FORBIDDEN: 403,
  LOCAL_FILE_PERMISSION_DENIED: 403,
  LOCAL_FILE_CHANGED: 409,
  LOCAL_RESOURCE_LIMIT: 429,
};

/** Answers a request for a picture. Errors become an HTTP status. */
export async function answerPicture(
  request: Request,
  pageOrigin: string,
  find: FindPicture,
): Promise<Response> {
  const headers = new Headers({
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
    'Content-Security-Policy': "default-src 'none'; script-src 'none'; sandbox",
    'Access-Control-Allow-Origin': pageOrigin,
    Vary: 'Origin',
    'Accept-Ranges': 'bytes',
    'Access-Control-Expose-Headers': 'Content-Type, Content-Length, Content-Range, Accept-Ranges',
  });
  const empty = (status: number) => new Response(null, { status, headers });
  const { method } = request;
  if (!['GET', 'HEAD', 'OPTIONS'].includes(method)) return empty(405);
  // A request without an Origin header counts as the page's own.
  if ((request.headers.get('Origin') ?? pageOrigin) !== pageOrigin) return empty(403);
  try {
    const picture = await find(request.url);
    if (method === 'OPTIONS') {
      if (!isAllowed(request.headers)) return empty(403);
      headers.set('Access-Control-Allow-Methods', 'GET, HEAD');
      headers.set('Access-Control-Allow-Headers', 'Range');
      return empty(204);
    }
    headers.set('Content-Type', picture.mimeType);
    const range = byteRange(request.headers.get('Range'), picture.size);
    if (!range) {
      headers.set('Content-Range', `bytes */${picture.size}`);
      return empty(416);
    }
    const { start, end, isPart } = range;
    // HEAD opens no body but still reports the length. If opening the body throws, Content-Length
    // isn't set yet, so the empty error answer promises no bytes.
    const body = method === 'GET' ? picture.body(range, request.signal) : null;
    // Both ends belong to the range: bytes 2 to 7 are 7 - 2 + 1 = 6 bytes.
    headers.set('Content-Length', String(end - start + 1));
    if (isPart) headers.set('Content-Range', `bytes ${start}-${end}/${picture.size}`);
    return new Response(body, { status: isPart ? 206 : 200, headers });
  } catch (error) {
    return empty(STATUS[localFileErrorCode(error)] ?? 404);
  }
}

/** Checks the headers that a browser asks about before some cross-origin requests. */
function isAllowed(headers: Headers): boolean {
  // A missing header becomes one empty name, which passes. "range, x-other" fails on its second
  // name.
  const names = (headers.get('Access-Control-Request-Headers') ?? '').toLowerCase().split(',');
  const method = headers.get('Access-Control-Request-Method') ?? '';
  return ['GET', 'HEAD'].includes(method) && names.every((name) => ['', 'range'].includes(name.trim()));
}
