// Sixty servers opened at once, out of thousands that this machine knows: does everything else go on meanwhile?
import { createHmac, randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { HostAccess } from '../src/types/saved_host';
import { accessByKey, startSshServer } from '../test/peers/sshd';
import { startMeasuredProgram } from './measured_program';

/**
 * Opens sixty SSH connections at the same moment and measures how long the main process stalls
 * meanwhile. One test server stands behind them: small relays on loopback addresses pass each
 * connection on to it. Before the opening, the program gets a `known_hosts` of 9000 hashed lines.
 * `watchMain` runs `openAll` in the page and prints the longest stall; the time taken and the
 * refusals are printed after it.
 */
const SERVERS = 60;
const KNOWN_HOSTS = 9000;

const server = await startSshServer();
const program = await startMeasuredProgram();
/** The same server under names of its own. */
const addresses = Array.from({ length: SERVERS }, (_, at) => `127.0.0.${at + 2}`);
for (const address of addresses) {
  createServer((near) => {
    const far = connect(server.port, server.host);
    // An `error` event without a listener would end this process, so each side closes the other
    // instead.
    near.on('error', () => far.destroy()).pipe(far);
    far.on('error', () => near.destroy()).pipe(near);
  }).listen(server.port, address);
}
const lines = Array.from({ length: KNOWN_HOSTS }, (_, at) => {
  const salt = randomBytes(20);
  // The first 60 lines name the relays, the rest addresses that aren't opened here: an `at` of
  // 8999 gives 10.1.35.39.
  const name = `[${addresses[at] ?? `10.1.${at >> 8}.${at % 256}`}]:${server.port}`;
  const hash = createHmac('sha1', salt).update(name).digest('base64');
  return `|1|${salt.toString('base64')}|${hash} ${server.hostKeys[0]}\n`;
});
writeFileSync(join(program.dataDir, 'known_hosts'), lines.join(''));

await wait(3000);
const { took, refused } = await program.watchMain('while they open', () =>
  program.run(openAll, { hosts: addresses, common: accessByKey(server) }),
);
console.log(
  `${SERVERS} servers opened at once: ${took.toFixed()} ms, ${refused.length} refused (goal: none)`,
);
if (refused[0]) console.log(refused[0]);

await program.stop();
await server.stop();

/** Runs in the page. */
async function openAll({ hosts, common }: { hosts: string[]; common: HostAccess }) {
  const start = performance.now();
  const failures: string[] = [];
  const ended = new Promise<void>((done) => {
    let left = hosts.length;
    window.ssh_callbacks.on((event) => {
      // Status 0 is no end yet. Each host has to report just one other status, or `left` reaches
      // zero too early.
      if (event.type !== 'status' || event.status === 0) return;
      if (event.status !== 1) failures.push(event.message);
      left -= 1;
      if (left === 0) done();
    });
  });
  await Promise.all(hosts.map((host) => window.ssh.connection({ ...common, host })));
  await ended;
  return { took: performance.now() - start, refused: failures };
}
