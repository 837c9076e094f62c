import { once } from 'node:events';
import { connect as connectTcp, type Socket } from 'node:net';
import tls from 'node:tls';
import { CodedError, messageOf, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { LONGEST_LOGIN_MS, SilenceLimit } from '../../common/silence_limit';
import { reasonOf } from '../../common/tell_failure';
import { proofOf } from '../../common/tls_host';
import { hostAndPort } from '../../rules/typed_address';

export interface ProxyServer {
  type: 'socks5' | 'http' | 'https';
  host: string;
  port: number;
  username: string;
  password: string;
}

/** If the proxy sends nothing for this long before the connection to the target is open, it is given up. */
const HANDSHAKE_LIMIT_MS = 10_000;
/** The answer by which most proxies say that the connection is open. */
const CONNECTION_ESTABLISHED = /\b200\s+connection established/i;
/** Accepts any successful answer, whatever its text. */
export const ANY_SUCCESS = /^HTTP\/1\.\d 200\b/i;
/** An answer that is longer than this doesn't come from a proxy. */
const LONGEST_ANSWER = 16 * 1024;

interface Handshake {
  limitMs?: number;
  /** The answers of an HTTP proxy that count as a success. */
  success?: RegExp;
  /** Whether a login without a password is sent to an HTTP proxy. Otherwise none is sent then. */
  takesNameAlone?: boolean;
}

/**
 * Opens a byte stream to a target through a proxy server. The stream belongs to the caller, and keeps
 * everything that the target has sent so far.
 */
export async function createProxySocket(
  proxy: ProxyServer,
  targetHost: string,
  targetPort: number,
  { limitMs = HANDSHAKE_LIMIT_MS, success = CONNECTION_ESTABLISHED, takesNameAlone = false }: Handshake = {},
): Promise<Socket> {
  switch (proxy.type) {
    case 'socks5':
      return openSocksTunnel(proxy, targetHost, targetPort, limitMs);
    case 'http':
    case 'https':
      return openHttpTunnel(proxy, targetHost, targetPort, { limitMs, success, takesNameAlone });
    default:
      throw new Refusal(`Unsupported proxy type: ${proxy.type}`);
  }
}

async function openSocksTunnel(
  proxy: ProxyServer,
  host: string,
  port: number,
  limitMs: number,
): Promise<Socket> {
  // Loaded only when it is needed, since few people have such a proxy, and the program's start would wait for
  // it.
  const { SocksClient } = await import('socks');
  const { username, password } = proxy;
  const stream = connectTcp({ host: proxy.host, port: proxy.port });
  const limit = limitOf(stream, limitMs, (error) => stream.destroy(error));
  try {
    await once(stream, 'connect');
    const { socket } = await SocksClient.createConnection({
      proxy: { host: proxy.host, port: proxy.port, type: 5, userId: username, password },
      command: 'connect',
      destination: { host, port },
      existing_socket: stream,
      timeout: LONGEST_LOGIN_MS,
    });
    return await holdStill(socket as Socket);
  } catch (error) {
    stream.destroy();
    // The library's own error isn't passed on, since it holds the whole configuration, password included.
    throw stream.errored ? unreached(stream.errored) : new Refusal(refusalOf(error, hostAndPort(host, port)));
  } finally {
    limit.stop();
  }
}

/** The error names the proxy, since a person would otherwise look for the mistake at the host behind it. */
function unreached(error: Error & { code?: unknown }): Error {
  if (error instanceof Refusal) return error;
  // The code is kept, since callers decide by it whether to try again.
  const { code = '' } = error;
  return new CodedError(say('PROXY_UNREACHED', { reason: reasonOf(error) }), String(code), { cause: error });
}

/** The library reports the proxy's answer only in the text of its error. */
function refusalOf(error: unknown, target: string): string {
  const message = messageOf(error);
  if (/authentication/i.test(message)) return say('PROXY_REFUSES_LOGIN');
  if (/rejected connection/.test(message)) return say('PROXY_CANT_REACH', { target });
  return say('PROXY_ANSWER_INVALID');
}

function limitOf(socket: Socket, limitMs: number, end: (error: Error) => void): SilenceLimit {
  // A successful connection to the proxy counts as an answer too.
  const answers = () => socket.bytesRead + (socket.connecting ? 0 : 1);
  return new SilenceLimit(limitMs, answers, () => end(new Refusal(say('PROXY_SILENT'))));
}

/**
 * Pauses the stream and keeps early data. The library lets the stream flow one turn later, whether or not
 * anybody listens by then.
 */
async function holdStill(socket: Socket): Promise<Socket> {
  const early: Buffer[] = [];
  const keep = (block: Buffer) => early.push(block);
  absorbErrors(socket).on('data', keep);
  await new Promise((turn) => setImmediate(turn));
  socket.off('data', keep).pause();
  if (early.length > 0) socket.unshift(Buffer.concat(early));
  return socket;
}

function openHttpTunnel(
  proxy: ProxyServer,
  host: string,
  port: number,
  { limitMs, success, takesNameAlone }: Required<Handshake>,
): Promise<Socket> {
  const request = connectRequest(proxy, host, port, takesNameAlone);
  return new Promise((resolve, reject) => {
    const address = { host: proxy.host, port: proxy.port };
    const socket =
      proxy.type === 'https'
        ? tls.connect({ ...address, ...proofOf(proxy.host) }, () => socket.write(request))
        : connectTcp(address, () => socket.write(request));
    const limit = limitOf(socket, limitMs, (error) => fail(error));
    let answer = '';

    const read = (block: Buffer) => {
      answer += block.toString('latin1');
      const end = answer.indexOf('\r\n\r\n');
      if (end < 0 && answer.length < LONGEST_ANSWER) return;
      if (end < 0 || !success.test(answer.slice(0, end))) return refuse();
      limit.stop();
      socket.off('data', read).off('end', refuse).off('error', fail).pause();
      const rest = answer.slice(end + 4);
      if (rest) socket.unshift(Buffer.from(rest, 'latin1'));
      resolve(absorbErrors(socket));
    };
    const refuse = () => fail(new Refusal(`${proxy.type.toUpperCase()} proxy CONNECT failed: ${answer}`));
    const fail = (error: Error) => {
      limit.stop();
      socket.destroy();
      reject(unreached(error));
    };
    socket.on('data', read).on('end', refuse).on('error', fail);
  });
}

function connectRequest(
  { username, password }: ProxyServer,
  host: string,
  port: number,
  takesNameAlone: boolean,
): string {
  const target = hostAndPort(host, port);
  // A line break in a saved address would add lines to the request.
  if (/\s/.test(target)) throw new Refusal(`Invalid target address: ${target}`);
  const hasLogin = username && (password || takesNameAlone);
  const login = hasLogin && Buffer.from(`${username}:${password}`).toString('base64');
  const headers = [`Host: ${target}`, ...(login ? [`Proxy-Authorization: Basic ${login}`] : [])];
  return [`CONNECT ${target} HTTP/1.1`, ...headers, '', ''].join('\r\n');
}

/**
 * An error that comes before the stream's owner listens must not end the program. The owner still sees that
 * the stream closes.
 */
function absorbErrors(socket: Socket): Socket {
  return socket.on('error', () => {});
}
