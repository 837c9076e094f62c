/** How control and data connections reach their server: directly or through a proxy, and with TLS over either. */

import { connect as connectTcp, type Socket } from 'node:net';
import tls, { type TLSSocket } from 'node:tls';
import type { FTPResponse } from 'basic-ftp';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import { ANY_SUCCESS, createProxySocket, type ProxyServer } from '../proxy/proxy_socket';
import type { ControlConnection, FtpServer } from './control_connection';

/**
 * These read, from a reply, the port that the server names for the next data connection. The address in the
 * reply is ignored, since the server's own address is used in any case.
 */
const PORT_READERS = {
  EPSV: (reply: string) => Number(/([|!])\1\1(\d{1,5})\1/.exec(reply)?.[2]),
  PASV: (reply: string) => {
    const [, high, low] = /\d+,\d+,\d+,\d+,(\d+),(\d+)/.exec(reply) ?? [];
    return Number(high) * 256 + Number(low);
  },
};

/** The port that the server has named for a data connection can't be reached. */
class NoDataConnection extends Refusal {}

/**
 * Opens a stream to the server's port for commands. Nothing that the server sends is lost until somebody
 * reads it.
 */
export function openControlStream(server: FtpServer, limitMs: number): Promise<Socket> {
  const { proxy, host, port } = server;
  return proxy ? openTunnel(proxy, host, port, limitMs) : openStream(server, limitMs, 'control');
}

/**
 * Asks the server for a data connection and opens it. While it is being opened, `meanwhile` may use the
 * control connection. Once a command for this has worked, it is used from then on.
 */
export async function openDataConnection(
  control: ControlConnection,
  meanwhile = async () => {},
): Promise<FTPResponse> {
  const { passiveCommand } = control;
  if (passiveCommand) {
    return enterPassiveMode(control, passiveCommand, meanwhile).catch((error) => {
      if (!(error instanceof NoDataConnection)) throw error;
      // Earlier data connections could be opened, so one more try is worth it. It also tells whether the
      // server answers at all.
      return enterPassiveMode(control, passiveCommand);
    });
  }
  await meanwhile();
  try {
    return await enterPassiveMode(control, 'EPSV');
  } catch (error) {
    if (control.hasEnded) throw error;
    return enterPassiveMode(control, 'PASV');
  }
}

async function enterPassiveMode(
  control: ControlConnection,
  command: 'EPSV' | 'PASV',
  meanwhile = async () => {},
): Promise<FTPResponse> {
  const reply = await control.request(command);
  const port = PORT_READERS[command](reply.message);
  if (!port) throw new Refusal(`Can't parse ${command} response: ${reply.message}`);
  const reaching = reachDataPort(control, port);
  // The failure is reported below, where this is awaited.
  reaching.catch(() => {});
  try {
    await meanwhile();
  } catch (error) {
    reaching.then((unused) => unused.destroy()).catch(() => {});
    throw error;
  }
  const socket = await reaching;
  control.dataSocket = control.isSecure ? secure(control, socket) : socket;
  control.passiveCommand = command;
  return reply;
}

/**
 * Opens a stream to the data port. A host name may stand for several machines, and the data connection
 * belongs to the one that the control connection has reached.
 */
async function reachDataPort({ server, socket, timeout }: ControlConnection, port: number): Promise<Socket> {
  if (server.proxy) return openTunnel(server.proxy, server.host, port, timeout);
  const host = socket.remoteAddress;
  if (!host) throw new Refusal("Control socket is disconnected, can't get remote address.");
  return openStream({ host, port, family: server.family }, timeout, 'data');
}

/**
 * Encrypts a data connection. Servers demand that it continues the TLS session of the control connection,
 * which nobody else can. Where it begins a new session, the server has to show the same certificate as
 * before.
 */
function secure(control: ControlConnection, socket: Socket): TLSSocket {
  const known = control.socket instanceof tls.TLSSocket ? control.socket.getSession() : undefined;
  const session = control.tlsSessionStore ?? known;
  const shown = control.socket instanceof tls.TLSSocket ? control.socket.getPeerCertificate().raw : undefined;
  const secured = tls.connect({ ...control.tlsOptions, socket, ...(session && { session }) });
  control.dataProof = new Promise((keep, fail) => {
    secured
      .once('secureConnect', () => {
        const isSame = secured.authorized || secured.isSessionReused();
        if (isSame || shown?.equals(secured.getPeerCertificate().raw)) keep();
        else secured.destroy(new Refusal(say('CERTIFICATE_UNTRUSTED')));
      })
      .once('error', fail)
      .once('close', () => fail(new Error(say('FTP_CLOSED'))));
  });
  // A failure also ends the data connection, where those who only read from it hear of it.
  control.dataProof.catch(() => {});
  // A ticket to continue a TLS session is good for one connection.
  secured.on('session', (next) => {
    control.tlsSessionStore = next;
  });
  return secured;
}

function openTunnel(proxy: ProxyServer, host: string, port: number, limitMs: number): Promise<Socket> {
  const handshake = proxy.type === 'socks5' ? {} : { limitMs, success: ANY_SUCCESS };
  return createProxySocket(proxy, host, port, handshake);
}

function openStream(
  { host, port, family }: FtpServer,
  limitMs: number,
  purpose: 'control' | 'data',
): Promise<Socket> {
  return new Promise((resolve, reject) => {
    const socket = connectTcp({ host, port, family, noDelay: true });
    const fail = (reason: string) => {
      clearTimeout(limit);
      socket.destroy();
      reject(
        purpose === 'data'
          ? new NoDataConnection(say('FTP_NO_DATA_CONNECTION', { port, reason }))
          : new Refusal(reason),
      );
    };
    const refuse = (error: Error) => fail(reasonOf(error));
    const limit = setTimeout(() => fail(say('HOST_SILENT')), limitMs);
    // The listener stays for later errors, too, which must not end the program before somebody else listens.
    socket.on('error', refuse).once('connect', () => {
      clearTimeout(limit);
      resolve(socket);
    });
  });
}
