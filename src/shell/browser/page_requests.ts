import type { PageSchemes } from './page_schemes';
import type { DevToolsSession } from './pipe';

/** A request that the browser holds until the program decides about it. */
export interface PausedRequest {
  requestId: string;
  request: { url: string; method: string; headers: Record<string, string> };
  resourceType: string;
  /** If the request was sent already, one of these two is set. */
  responseErrorReason?: string;
  responseStatusCode?: number;
}

/** Handles the requests of the page that the browser can't answer alone. */
export async function watchRequests(
  page: DevToolsSession,
  { origin, contentsId, schemes }: { origin: string; contentsId: number; schemes: PageSchemes },
): Promise<void> {
  page.on('event', ({ method, params }) => {
    if (method !== 'Fetch.requestPaused') return;
    const paused = params as unknown as PausedRequest;
    const { requestId, responseErrorReason, responseStatusCode } = paused;
    if (responseErrorReason) void fetchAgain(page, paused);
    else if (responseStatusCode) void page.attempt('Fetch.continueRequest', { requestId });
    else void schemes.answer(page, contentsId, paused);
  });
  const own = { urlPattern: `${origin}/*`, requestStage: 'Response' };
  await page.send('Fetch.enable', { patterns: [own, ...schemes.patterns()] });
}

/**
 * Fetches a file of the page again after the browser has given up. When a network appears or disappears, as
 * with each container or VPN, the browser aborts all requests that still wait for a connection, even those to
 * this machine. Without one of its scripts the page would stay empty.
 */
async function fetchAgain(page: DevToolsSession, { requestId, request }: PausedRequest): Promise<void> {
  try {
    const answer = await fetch(request.url);
    await page.attempt('Fetch.fulfillRequest', {
      requestId,
      responseCode: answer.status,
      responseHeaders: [...answer.headers].map(([name, value]) => ({ name, value })),
      body: Buffer.from(await answer.arrayBuffer()).toString('base64'),
    });
  } catch {
    // The program's own server is gone.
    await page.attempt('Fetch.failRequest', { requestId, errorReason: 'Failed' });
  }
}
