import type { AddressInfo } from 'node:net';
import { connect, createServer, type Socket } from 'node:net';

export interface SlowLine {
  port: number;
  /** Cuts all connections, without a word to either side. */
  cut(): void;
  /** The same, but the server never hears of it, as when a laptop leaves its network. */
  vanish(): void;
  /**
   * Neither side hears anything more over its connections, and none ends. New ones are carried, as after a laptop has
   * woken elsewhere.
   */
  fallSilent(): void;
  /** Takes no new connections, and carries those that stand. */
  refuse(): void;
  /** Carries nothing for a while, and then what was sent meanwhile. */
  rest(isResting: boolean): void;
  close(): void;
}

const TICK_MS = 20;
const PACKET_BYTES = 1460;
/** A lost packet is sent again after about this time, and whatever comes behind it waits. */
const SENT_AGAIN_AFTER_MS = 1000;

/**
 * A way to a port of this machine that carries so many bytes a second in each direction, for each connection. Of so many
 * packets it loses one.
 */
export async function startSlowLine(
  port: number,
  bytesPerSecond: number,
  lossEvery = Number.POSITIVE_INFINITY,
): Promise<SlowLine> {
  const sockets = new Set<Socket>();
  const ways: { near: Socket; leave(): void }[] = [];
  let rests = false;
  const carry = (from: Socket, to: Socket) => {
    sockets.add(from);
    // Whatever one side has sent before it closes reaches the other one, however slowly that reads.
    from.on('error', () => to.destroy()).on('close', () => to.destroySoon());
    let allowed = 0;
    let untilLoss = lossEvery;
    let restsUntil = 0;
    const timer = setInterval(() => {
      if (rests || performance.now() < restsUntil) return;
      const share = (bytesPerSecond * TICK_MS) / 1000;
      allowed = Math.min(allowed + share, 2 * share);
      const block = from.read(Math.min(Math.floor(allowed), from.readableLength));
      if (!block) return;
      allowed -= block.length;
      to.write(block);
      untilLoss -= Math.ceil(block.length / PACKET_BYTES);
      if (untilLoss > 0) return;
      untilLoss = lossEvery;
      restsUntil = performance.now() + SENT_AGAIN_AFTER_MS;
    }, TICK_MS);
    const leave = () => clearInterval(timer);
    from.on('close', leave);
    // What isn't read yet stays in the system's buffers, as in those of a modem.
    from.on('readable', () => {});
    return leave;
  };
  const server = createServer((near) => {
    const far = connect(port, '127.0.0.1');
    const leaves = [carry(near, far), carry(far, near)];
    const leave = () => {
      for (const leaveOne of leaves) leaveOne();
    };
    ways.push({ near, leave });
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const cut = () => {
    for (const socket of sockets) socket.destroy();
  };
  return {
    port: (server.address() as AddressInfo).port,
    cut,
    vanish() {
      for (const { near, leave } of ways.splice(0)) {
        leave();
        near.removeAllListeners('close').destroy();
      }
    },
    fallSilent() {
      for (const { leave } of ways.splice(0)) leave();
    },
    refuse() {
      server.close();
    },
    rest(isResting) {
      rests = isResting;
    },
    close() {
      cut();
      server.close();
    },
  };
}
