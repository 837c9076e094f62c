// The road between page and main process, beside a bare WebSocket between the same two processes.
import type { AddressInfo } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { WebSocketServer } from 'ws';
import { PageSocket } from '../src/shell/browser/page_socket';
import { openBareWindow } from '../test/e2e/bare_window';
import { median } from './report';

/** As a terminal sends them. */
const PIECE = 'drwxr-xr-x 2 root root 4096 Dec 31 07:30 主机 \u001b[34mfolder\u001b[0m\r\n'.repeat(100);
const PIECES = 20_000;
const CALLS = 3000;
const ROUNDS = 5;

/**
 * Port 0 lets the system choose a free one, which is read back below. Compression is off, so the
 * floor is the plain cost of sending.
 */
const bare = new WebSocketServer({ host: '127.0.0.1', port: 0, perMessageDeflate: false });
bare.on('connection', (connection) => {
  connection.on('message', (data) => {
    if (String(data) === 'flood') void flood((piece) => connection.send(piece));
    else connection.send(String(data));
  });
});
const socket = new PageSocket();
// The handlers are registered before the window opens, so the page can call them from the start.
socket.handle('Bench:nothing', () => null);
socket.handle('Bench:flood', ({ sender }) => void flood((piece) => sender.send('ssh', piece)));

/**
 * The listener looks up window.receive at each event, so every flood can put its own counter there
 * without listening again.
 */
const html = '<!doctype html><script>ssh_callbacks.on((piece) => window.receive(piece))</script>';
const { evaluate, close } = await openBareWindow(html, socket);
/**
 * Wrapped in an async function, so that the pieces of code can use await and return.
 */
const run = (code: string) => evaluate<number>(`(async () => { ${code} })()`);
const port = (bare.address() as AddressInfo).port;
await run(
  `window.bare = new WebSocket('ws://127.0.0.1:${port}'); await new Promise((done) => bare.onopen = done);`,
);
const calls = { ours: [] as number[], bare: [] as number[] };
const events = { ours: [] as number[], bare: [] as number[] };
// Ours and the bare one alternate, so that a change in the machine's speed touches both.
for (let round = 0; round < ROUNDS; round++) {
  calls.ours.push(await run(timeCalls('bench.nothing()')));
  calls.bare.push(await run(timeCalls(`new Promise((done) => { bare.onmessage = done; bare.send('x'); })`)));
  events.ours.push(await run(timeFlood('window.receive = receive', 'bench.flood()')));
  events.bare.push(
    await run(timeFlood('bare.onmessage = ({ data }) => receive(data)', `bare.send('flood')`)),
  );
}
await close();
bare.close();
const [call, echo] = [median(calls.ours), median(calls.bare)];
console.log(
  `One call and back, p50: ${call.toFixed(2)} ms to ${echo.toFixed(2)} ms bare (goal: under 0.5 ms)`,
);
const [sent, floor] = [median(events.ours), median(events.bare)];
/**
 * 350 MB/s beside 500 bare give 0.70.
 */
const ratio = (sent / floor).toFixed(2);
console.log(
  `Events to the page: ${Math.round(sent)} MB/s to ${Math.round(floor)} MB/s bare, ${ratio} times (goal: 0.7)`,
);

/** A few pieces in each turn of the event loop, as they come from a busy server. */
async function flood(send: (piece: string) => void): Promise<void> {
  for (let piece = 0; piece < PIECES; piece++) {
    send(PIECE);
    // Waiting for the next turn lets the sockets write out what was sent. The first turn has one
    // piece, and those after it eight each.
    if (piece % 8 === 0) await nextTurn();
  }
}

/** The page's clock is too coarse for a single call, so ten share a reading. */
function timeCalls(call: string): string {
  // 3000 calls make 300 readings, each a tenth of the time of ten calls made one after another.
  // The result is the one at index 150 once sorted.
  return `
  const times = [];
  for (let at = 0; at < ${CALLS / 10}; at++) {
    const start = performance.now();
    for (let one = 0; one < 10; one++) await ${call};
    times.push((performance.now() - start) / 10);
  }
  return times.sort((one, other) => one - other)[times.length / 2];`;
}

/**
 * Both arguments are source text placed beside receive, so they can name it. The listener is set
 * before the flood is asked for, or the count might never reach zero. Bytes divided by 1000 and by
 * milliseconds are megabytes a second: 160,000,000 bytes in 800 ms give 200.
 */
function timeFlood(listen: string, start: string): string {
  return `
  let left = ${PIECES};
  const start = performance.now();
  await new Promise((done) => {
    const receive = () => { if (--left === 0) done(); };
    ${listen};
    ${start};
  });
  return ${(PIECES * Buffer.byteLength(PIECE)) / 1000} / (performance.now() - start);`;
}
