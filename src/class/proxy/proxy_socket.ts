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

/** The proxy may say nothing for so long, until its way to the target is open. */
const HANDSHAKE_LIMIT_MS = 10_000;
/** How most proxies say that the way is open. */
const CONNECTION_ESTABLISHED = /\b200\s+connection established/i;
/** Whatever words follow. */
export const ANY_SUCCESS = /^HTTP\/1\.\d 200\b/i;
/** An answer without an end is no answer of a proxy. */
const LONGEST_ANSWER = 16 * 1024;

interface Handshake {
  limitMs?: number;
  /** The answer of an HTTP proxy that opens the way. */
  success?: RegExp;
  /** Whether an HTTP proxy gets a login without a password; otherwise it then gets none. */
  takesNameAlone?: boolean;
}

/**
 * Opens a byte stream that reaches its target through a proxy server. It is the caller's, and nothing that
 * the target has sent so far is lost.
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
  // Few have such a proxy, and the start would wait for its library.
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
    // The library's own error carries the whole configuration, password included.
    throw stream.errored ? unreached(stream.errored) : new Refusal(refusalOf(error, hostAndPort(host, port)));
  } finally {
    limit.stop();
  }
}

/** Names the proxy, or a person would look for the mistake at the host behind it. */
function unreached(error: Error & { code?: unknown }): Error {
  if (error instanceof Refusal) return error;
  // Whoever tries again does so by the code.
  const { code = '' } = error;
  return new CodedError(say('PROXY_UNREACHED', { reason: reasonOf(error) }), String(code), { cause: error });
}

/** The library tells by words alone what the proxy has answered. */
function refusalOf(error: unknown, target: string): string {
  const message = messageOf(error);
  if (/authentication/i.test(message)) return say('PROXY_REFUSES_LOGIN');
  if (/rejected connection/.test(message)) return say('PROXY_CANT_REACH', { target });
  return say('PROXY_ANSWER_INVALID');
}

function limitOf(socket: Socket, limitMs: number, end: (error: Error) => void): SilenceLimit {
  // Being reached is an answer, too.
  const answers = () => socket.bytesRead + (socket.connecting ? 0 : 1);
  return new SilenceLimit(limitMs, answers, () => end(new Refusal(say('PROXY_SILENT'))));
}

/** The library lets the stream flow one turn later, whether or not anybody listens by then. */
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
  // A line break in a saved address would add lines of its own to the request.
  if (/\s/.test(target)) throw new Refusal(`Invalid target address: ${target}`);
  const hasLogin = username && (password || takesNameAlone);
  const login = hasLogin && Buffer.from(`${username}:${password}`).toString('base64');
  const headers = [`Host: ${target}`, ...(login ? [`Proxy-Authorization: Basic ${login}`] : [])];
  return [`CONNECT ${target} HTTP/1.1`, ...headers, '', ''].join('\r\n');
}

/** An error before the stream's owner listens must not end the program; the owner still sees the close. */
function absorbErrors(socket: Socket): Socket {
  return socket.on('error', () => {});
}
