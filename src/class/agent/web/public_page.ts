import { type LookupAddress, type LookupOptions, lookup as systemLookup } from 'node:dns';
import type { LookupFunction } from 'node:net';
import type { Agent, buildConnector, Response } from 'undici';
import { anySignal } from '../../../common/any_signal';
import { buildSettings } from '../../../common/build_settings';
import { CodedError, Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { undici } from '../../ai/http_library';
import { isPublicWebAddress, normalizePublicWebUrl } from './public_address';

const REQUEST_LIMIT_MS = 15_000;
const MOST_REDIRECTS = 3;
const MAX_PAGE_BYTES = 1024 * 1024;
const CONTENT_TYPES = ['text/html', 'application/xhtml+xml', 'text/plain', 'application/json'];

export interface PublicPage {
  /** The address after all redirects. */
  url: string;
  contentType: string;
  /** The encoding that the server names; empty when it names none. */
  charset: string;
  body: Uint8Array;
}

type ResolveAll = (
  host: string,
  options: LookupOptions & { all: true },
  callback: (error: NodeJS.ErrnoException | null, addresses: LookupAddress[]) => void,
) => void;

/** Looks a name up for one connection, which goes to an address that was judged here and to no other. */
function guardedLookup(resolve: ResolveAll): LookupFunction {
  return (host, options, callback) => {
    const fail = (message: string, code: string) => callback(new CodedError(message, code), '', 0);
    resolve(host, { all: true, order: 'verbatim' }, (error, addresses) => {
      if (error) return callback(error, '', 0);
      // One address that isn't public makes the whole name suspicious.
      if (addresses.length === 0 || !addresses.every(({ address }) => isPublicWebAddress(address))) {
        return fail(say('AGENT_PAGE_NOT_PUBLIC'), 'EACCES');
      }
      const { family } = options;
      const usable = addresses.filter((one) => (family !== 4 && family !== 6) || one.family === family);
      const [first] = usable;
      if (!first) return fail(say('AGENT_PAGE_NO_ADDRESS'), 'EADDRNOTAVAIL');
      if (options.all) callback(null, usable);
      else callback(null, first.address, first.family);
    });
  };
}

/** Reads pages of the public web, and reaches nothing else: not by a redirect, and not by a name that changes. */
export class PublicPages {
  private readonly dispatcher: Agent;

  /** `connector` makes the function that connects, with the lookup that it is given. */
  constructor(
    resolve: ResolveAll = systemLookup,
    connector: (options: { lookup: LookupFunction }) => buildConnector.connector = undici().buildConnector,
    private readonly limitMs = REQUEST_LIMIT_MS,
  ) {
    const connect = connector({ lookup: guardedLookup(resolve) });
    // Every request has a connection of its own, whose address was judged for it.
    this.dispatcher = new (undici().Agent)({ connect, pipelining: 0 });
  }

  async get(address: string, signal: AbortSignal, maxBytes = MAX_PAGE_BYTES): Promise<PublicPage> {
    let url = normalizePublicWebUrl(address);
    for (let redirects = 0; ; redirects += 1) {
      const limit = new AbortController();
      // The timer keeps the controller alive. A signal of `AbortSignal.timeout` is lost as garbage once only
      // `any` refers to it.
      const timer = setTimeout(
        () => limit.abort(new Refusal(say('AGENT_PAGE_TIMED_OUT'))),
        this.limitMs,
      ).unref();
      let location: string | null;
      try {
        using either = anySignal(signal, limit.signal);
        const answer = await this.ask(url, either);
        if (answer.status < 300 || answer.status >= 400)
          return { url, ...(await readPage(answer, maxBytes)) };
        await answer.body?.cancel();
        location = answer.headers.get('location');
      } finally {
        clearTimeout(timer);
      }
      if (!location) throw new Refusal(say('AGENT_PAGE_LEADS_NOWHERE'));
      if (redirects === MOST_REDIRECTS) throw new Refusal(say('AGENT_PAGE_LEADS_ON'));
      url = normalizePublicWebUrl(URL.canParse(location, url) ? new URL(location, url).href : location);
    }
  }

  private ask(url: string, signal: AbortSignal): Promise<Response> {
    const headers = {
      'user-agent': `kv-term-agent/3.0 (+${buildSettings.website})`,
      accept: 'text/html,application/xhtml+xml,text/plain,application/json;q=0.8',
    };
    const { fetch } = undici();
    return fetch(url, { dispatcher: this.dispatcher, redirect: 'manual', signal, headers }).catch((error) => {
      // The error itself says only that there was one. Its cause says what happened.
      throw error instanceof TypeError && error.cause instanceof Error ? error.cause : error;
    });
  }
}

async function readPage(
  { status, headers, body }: Response,
  maxBytes: number,
): Promise<Omit<PublicPage, 'url'>> {
  const [contentType = '', ...parameters] = (headers.get('content-type') ?? '').toLowerCase().split(';');
  const refuse = async (message: string) => {
    await body?.cancel();
    throw new Refusal(message);
  };
  if (status < 200 || status >= 400) await refuse(say('AGENT_PAGE_STATUS', { status }));
  if (!CONTENT_TYPES.includes(contentType))
    await refuse(say('AGENT_PAGE_TYPE', { type: contentType || 'unknown' }));
  const parts: Uint8Array[] = [];
  let length = 0;
  for await (const part of body ?? []) {
    length += part.length;
    if (length > maxBytes) throw new Refusal(say('AGENT_PAGE_TOO_LONG'));
    parts.push(part);
  }
  const charset = /charset\s*=\s*"?([^"\s]+)/.exec(parameters.join(';'))?.[1] ?? '';
  return { contentType, charset, body: Buffer.concat(parts) };
}
