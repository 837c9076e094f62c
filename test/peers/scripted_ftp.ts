/** An FTP server whose every answer a test decides: for what real ones send elsewhere, or not on demand. */
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';

export interface FtpScript {
  /** The lines of each directory's listing. */
  listings: Record<string, string[]>;
  /** The reply after each listing. */
  listed?: string;
  /** Each reply arrives in two pieces, of which the first one looks complete. */
  inPieces?: true;
  /** Takes the place of the usual reply to a command. */
  replies?: Record<string, string>;
  /** A second reply to a command, which comes only when the next one is asked. */
  late?: Record<string, string>;
  /** What there is to download; of all others there is no end. */
  files?: Record<string, string>;
  /** What comes after a download without end, which lasts until it is cut, and after the command to end it. */
  cut?: { transfer?: string; abort: string; delayMs: number };
}

const USUAL_REPLIES: Record<string, string> = {
  USER: '331 Password?',
  PASS: '230 Welcome',
  FEAT: '211 None',
  PWD: '257 "/" is here',
  SIZE: '213 1000000',
  RNFR: '350 Go on',
};

export async function startScriptedFtp(
  script: FtpScript,
): Promise<{ port: number; commands: string[]; close(): void }> {
  const commands: string[] = [];
  const sockets = new Set<Socket>();
  const server = createServer((control) => {
    sockets.add(control.on('error', () => {}));
    let said = Promise.resolve();
    const say = (reply: string) => {
      if (!script.inPieces) return void control.write(`${reply}\r\n`);
      said = said.then(async () => {
        control.write(reply.slice(0, -1));
        await wait(20);
        control.write(`${reply.slice(-1)}\r\n`);
      });
    };
    say('220 Ready');
    let data: Promise<Socket> | undefined;
    let late: string | undefined;
    const answer = async (line: string) => {
      commands.push(line);
      const [verb = '', ...words] = line.split(' ');
      if (late) say(late);
      late = script.late?.[verb];
      const reply = script.replies?.[verb];
      if (reply) return say(reply);
      if (verb === 'EPSV' || verb === 'PASV') {
        const passive = await listen();
        data = passive.connection;
        const { port } = passive;
        if (verb === 'EPSV') return say(`229 Entering Extended Passive Mode (|||${port}|)`);
        return say(`227 Entering Passive Mode (10,0,0,1,${port >> 8},${port & 255})`);
      }
      if (verb === 'LIST' || verb === 'MLSD') {
        say('150 Here it comes');
        const lines = script.listings[words.at(-1) ?? ''] ?? [];
        (await data)?.end(lines.map((one) => `${one}\r\n`).join(''));
        return say(script.listed ?? '226 Done');
      }
      if (verb === 'RETR') {
        say('150 Here it comes');
        const socket = await data;
        const content = script.files?.[words.join(' ')];
        if (content !== undefined) {
          socket?.end(content);
          return say('226 Done');
        }
        const send = () => void socket?.write(Buffer.alloc(1000));
        send();
        socket?.on('drain', send).on('close', () => script.cut?.transfer && say(script.cut.transfer));
        return;
      }
      if (verb === 'STOR') {
        say('150 Go on');
        for await (const _ of (await data) ?? []);
        return say('226 Done');
      }
      if (verb === 'ABOR') await wait(script.cut?.delayMs);
      say((verb === 'ABOR' && script.cut?.abort) || (USUAL_REPLIES[verb] ?? '200 OK'));
    };
    // One after the other, as every server does.
    let last = Promise.resolve();
    const lines = createInterface(control);
    // It tells of the connection's errors, too.
    lines
      .on('error', () => {})
      .on('line', (line) => {
        last = last.then(() => answer(line));
      });
  });
  const port = await listenOn(server);
  return {
    port,
    commands,
    close() {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}

/** For one data connection. */
async function listen(): Promise<{ port: number; connection: Promise<Socket> }> {
  const server = createServer();
  const connection = new Promise<Socket>((resolve) => {
    server.once('connection', (socket) => {
      server.close();
      resolve(socket.on('error', () => {}));
    });
  });
  return { port: await listenOn(server), connection };
}

async function listenOn(server: Server): Promise<number> {
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return (server.address() as AddressInfo).port;
}
