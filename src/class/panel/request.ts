import { createCipheriv, createHash, randomBytes } from 'node:crypto';
import { request as httpRequest } from 'node:http';
import type { Socket } from 'node:net';
import { anySignal } from '../../common/any_signal';
import { buildSettings } from '../../common/build_settings';
import { requireHandle } from '../../common/common';
import { messageOf } from '../../common/errors';
import { say } from '../../common/say';
import { untilAborted } from '../../common/until_aborted';
import { hostOf, portOf } from '../../common/url_target';
import { isPlainRecord } from '../../rules/records';
import { hostAndPort } from '../../rules/typed_address';
import { parseJson } from '../parse_json';
import type { ProxyServer } from '../proxy/proxy_socket';
import { readProxy, toServer } from '../proxy/saved_proxies';
import { knownCertificate, openSecurely, requireTrust, UnknownCertificate } from '../trust/certificate';
import type { ServerAddress } from '../trust/known_hosts';
import { connectTo } from './connect';
import { PanelRequestError } from './errors';

export interface PanelCredentials {
  url: string;
  secretKey: string;
  token: string;
  /** The id of the saved proxy that leads to the panel; empty for none. */
  proxyId: string;
}

export type Endpoint = 'bind' | 'tmpUrl' | 'sysloads';

/**
 * Most panels sign their certificate themselves, so a panel is recognised by the one that it showed when it
 * was bound.
 */
export interface CertificateMemory {
  /** Empty if the panel hasn't shown a certificate yet. */
  known(): string;
  remember(certificate: string): void;
}

/** The time limit for a whole request with its answer. */
const LIMIT_MS = 15_000;
/** Far more than any answer of a panel has. A longer one is refused. */
const LONGEST_ANSWER = 4 * 1024 * 1024;
const KEY_LENGTH = 32;
const VECTOR_BYTES = 12;
/** Stored instead of a certificate that the person didn't trust. No panel ever shows it. */
const REFUSED_CERTIFICATE = 'refused';
const LONGEST_MESSAGE = 500;

/** Asks one endpoint of a panel, over its own connection, and gives the data of the answer. */
export async function askPanel(
  { url, secretKey, token, proxyId }: PanelCredentials,
  endpoint: Endpoint,
  certificates: CertificateMemory,
  canceled: AbortSignal,
): Promise<unknown> {
  canceled.throwIfAborted();
  const address = endpointAddress(url, endpoint);
  const tokenCrypt = createTokenCrypt(token);
  const body = JSON.stringify({ ...(endpoint === 'bind' && { secretKey }), tokenCrypt });
  const proxy = readServer(proxyId);
  const isSecure = address.protocol === 'https:';
  const known = certificates.known() || (isSecure ? knownCertificate(trustAddress(address, proxy)) : '');
  const { status, text, certificate } = await exchangeTrusted(
    { address, proxy, known },
    body,
    certificates,
    canceled,
  );
  if (status !== 200) throw new PanelRequestError(say('PANEL_HTTP_FAILED', { status }));
  const data = readEnvelope(text, [secretKey, token, tokenCrypt]);
  if (certificate && !certificates.known()) certificates.remember(certificate);
  return data;
}

/** The address is checked before anything secret is made for the request. */
function endpointAddress(url: string, endpoint: Endpoint): URL {
  const address = URL.canParse(url) ? new URL(url) : null;
  const isUsable =
    address !== null &&
    /^https?:$/.test(address.protocol) &&
    !address.username &&
    !address.password &&
    !address.search &&
    !address.hash;
  if (!isUsable) throw new PanelRequestError(say('PANEL_ADDRESS_INVALID'), 'PANEL_INVALID_URL');
  // An empty query or fragment is removed, since it would swallow the path that is added.
  return new URL(
    `${url
      .trim()
      .replace(/[?#]+$/, '')
      .replace(/\/$/, '')}/kvTerm/${endpoint}`,
  );
}

/** A proof that the sender knows the token, without sending the token itself. */
export function createTokenCrypt(token: string): string {
  const key = Buffer.from(String(token).slice(0, KEY_LENGTH));
  // The length is compared in bytes, since a letter outside ASCII takes more than one.
  if (typeof token !== 'string' || key.length !== KEY_LENGTH)
    throw new PanelRequestError(say('PANEL_KEY_INVALID'), 'PANEL_INVALID_CREDENTIALS');
  const digest = createHash('md5')
    .update(token + buildSettings.panelSharedWord)
    .digest('hex');
  const vector = randomBytes(VECTOR_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, vector);
  const sealed = [cipher.update(digest, 'utf8'), cipher.final()];
  return Buffer.concat([vector, ...sealed, cipher.getAuthTag()]).toString('base64');
}

/** The address under which a panel's certificate is remembered. */
export const trustAddress = (address: URL, proxy: ProxyServer | undefined): ServerAddress => ({
  host: hostOf(address),
  port: portOf(address),
  road: proxy && hostAndPort(proxy.host, proxy.port),
});

/** The saved proxy is read for each request, so that a change takes effect at once. */
export function readServer(proxyId: string): ProxyServer | undefined {
  try {
    return proxyId ? toServer(readProxy(requireHandle('dataSource'), proxyId)) : undefined;
  } catch (error) {
    throw new PanelRequestError(messageOf(error));
  }
}

interface Way {
  address: URL;
  proxy: ProxyServer | undefined;
  /** The certificate by which the panel is known; empty for none. */
  known: string;
}

interface Answer {
  status: number;
  text: string;
  /** The certificate that the panel has shown; undefined without TLS. */
  certificate: string | undefined;
}

/**
 * Sends the request. If no authority vouches for the certificate, the person is asked before anything is
 * sent.
 */
async function exchangeTrusted(
  way: Way,
  body: string,
  certificates: CertificateMemory,
  canceled: AbortSignal,
): Promise<Answer> {
  try {
    return await exchange(way, body, canceled);
  } catch (error) {
    if (!(error instanceof UnknownCertificate)) throw error;
    if (way.known) {
      const isRefused = way.known === REFUSED_CERTIFICATE;
      const message = isRefused ? error.message : say('PANEL_CERTIFICATE_CHANGED');
      throw new PanelRequestError(message, 'PANEL_CERTIFICATE_CHANGED');
    }
    await requireTrust(trustAddress(way.address, way.proxy), error, canceled).catch((refusal) => {
      canceled.throwIfAborted();
      // The refusal is stored, since otherwise each further request would open the question again.
      certificates.remember(REFUSED_CERTIFICATE);
      throw new PanelRequestError(messageOf(refusal), 'PANEL_CERTIFICATE_CHANGED');
    });
    return exchange({ ...way, known: error.fingerprint }, body, canceled);
  }
}

async function exchange(way: Way, body: string, canceled: AbortSignal): Promise<Answer> {
  const limit = AbortSignal.timeout(LIMIT_MS);
  using signal = anySignal(canceled, limit);
  try {
    const { socket, certificate } = await open(way, signal);
    const answer = await post(way.address, body, socket, signal);
    canceled.throwIfAborted();
    return { ...answer, certificate };
  } catch (error) {
    canceled.throwIfAborted();
    if (error instanceof UnknownCertificate) throw error;
    if (limit.aborted || isTimeout(error))
      throw new PanelRequestError(say('PANEL_TIMEOUT'), 'PANEL_REQUEST_TIMEOUT');
    // The error's own text isn't shown, since it may contain details that the person should not have to read.
    throw new PanelRequestError(say('PANEL_UNREACHABLE'));
  }
}

async function open({ address, proxy, known }: Way, signal: AbortSignal) {
  const host = hostOf(address);
  const port = portOf(address);
  const socket = await untilAborted(signal, connectTo(host, port, proxy, signal));
  if (address.protocol === 'https:') return openSecurely({ host, port, socket }, known, signal);
  return { socket, certificate: undefined };
}

/** Redirects aren't followed, since the key must not be sent to another address. */
function post({ host, pathname }: URL, body: string, socket: Socket, signal: AbortSignal) {
  return new Promise<{ status: number; text: string }>((resolve, reject) => {
    const request = httpRequest({
      method: 'POST',
      path: pathname,
      headers: {
        Host: host,
        'Content-Type': 'application/json',
        'Content-Length': Buffer.byteLength(body),
      },
      createConnection: () => socket,
      signal,
    });
    // A socket that comes through a proxy is paused, and Node's HTTP client wouldn't resume it.
    request.once('socket', () => socket.resume());
    request.on('error', reject).on('response', (response) => {
      readWhole(response).then(
        (text) => resolve({ status: response.statusCode ?? 0, text }),
        (error) => {
          request.destroy();
          reject(error);
        },
      );
    });
    request.end(body);
  });
}

async function readWhole(answer: AsyncIterable<Buffer>): Promise<string> {
  const parts: Buffer[] = [];
  let length = 0;
  for await (const part of answer) {
    parts.push(part);
    length += part.length;
    if (length > LONGEST_ANSWER) throw new Error('The answer has no end.');
  }
  return Buffer.concat(parts).toString('utf8');
}

const isTimeout = (error: unknown) =>
  error instanceof Error && 'code' in error && ['ETIMEDOUT', 'ECONNABORTED'].includes(String(error.code));

/**
 * Gives the data of a successful answer. A refusal is thrown with the panel's message, from which secrets are
 * removed.
 */
function readEnvelope(text: string, secrets: string[]): unknown {
  const envelope = parseJson(text);
  if (!isPlainRecord(envelope) || !['number', 'string'].includes(typeof envelope.code))
    throw new PanelRequestError(say('PANEL_ANSWER_INVALID'), 'PANEL_INVALID_RESPONSE');
  const { code, message, data } = envelope;
  if (code === 1000 || code === '1000') return data;
  if (typeof message !== 'string') throw new PanelRequestError(say('PANEL_REFUSED'));
  if (message.replace(/\s/g, '').toLowerCase() === 'ip地址未绑定')
    throw new PanelRequestError(say('PANEL_ADDRESS_UNKNOWN'), 'PANEL_IP_NOT_BOUND');
  const clean = secrets.reduce(
    (rest, secret) => (secret ? rest.replaceAll(secret, '[已隐藏]') : rest),
    message,
  );
  throw new PanelRequestError(clean.slice(0, LONGEST_MESSAGE), 'PANEL_REQUEST_FAILED');
}
