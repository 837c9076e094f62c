import type { PageSchemes } from './page_schemes';
import type { DevToolsSession } from './pipe';

/** A request that the browser holds until we have said what becomes of it. */
export interface PausedRequest {
  requestId: string;
  request: { url: string; method: string; headers: Record<string, string> };
  resourceType: string;
  /** One of these two when it has been sent already. */
  responseErrorReason?: string;
  responseStatusCode?: number;
}

/** Steps in where the browser alone can't answer what its page requests. */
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
 * Whenever a network comes or goes, as with each container and VPN, the browser breaks off all that
 * waits for a connection, on this machine too. Without one of its scripts the page would stay empty.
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
    // Our server itself has gone.
    await page.attempt('Fetch.failRequest', { requestId, errorReason: 'Failed' });
  }
}
