// A key typed beside thousands of servers, and beside tabs that nobody looks at and that never stop printing, next to
// the same key typed alone.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { HostAccess } from '../src/types/saved_host';
import { accessByKey, PROMPT, startSshServer } from '../test/peers/sshd';
import { startMeasuredProgram } from './measured_program';
import { compareSlowest } from './report';
import { openTypedPane } from './typed_pane';

const TABS = 50;
const SERVERS = 3000;
const KEYS = 60;
const GOAL = 'at most 20 ms more';
/** Ten coloured lines a second, as a server's log has them, for as long as the tab is open. */
const BUSY = String.raw`perl -e '
$| = 1;
while (1) {
  printf "\e[2m%s\e[0m \e[32mINFO\e[0m %s \e[1mGET\e[0m /api/orders/%d \e[33m%d ms\e[0m 订单 %s\r\n",
    scalar localtime, "worker-" . $n++ % 9, rand 1e6, rand 900, join " ", map { chr(33 + rand 90) x 3 } 1 .. 12;
  select undef, undef, undef, 0.1;
}'
`;

const server = await startSshServer();
const program = await startMeasuredProgram();
server.trustIn(program.dataDir);
const { press, timeDrawn } = await openTypedPane(program, server);

const access = accessByKey(server);
const alone = await timeKeys();
await program.run(addServers, { count: SERVERS, access });
await wait(2000);
const saving = await program.watchMain('while servers are saved', () =>
  timeKeys(() => program.run(addServers, { count: 1, access })),
);
compareSlowest(`typed key while one more of ${SERVERS} servers is saved, to alone`, saving, alone, GOAL);

const profile = join(server.home, '.bash_profile');
writeFileSync(profile, BUSY);
for (let tab = 0; tab < TABS; tab++) {
  await press('ctrl+shift+t');
  await wait(500);
}
writeFileSync(profile, `PS1='${PROMPT}'\n`);
await press('ctrl+shift+t');
await wait(5000);
const busy = await program.watchMain('beside busy tabs', timeKeys);
compareSlowest(`typed key beside ${TABS} busy tabs, to alone`, busy, alone, GOAL);

await program.stop();
await server.stop();

/** Runs in the page, whose list is read anew after each change. */
async function addServers({ count, access }: { count: number; access: HostAccess }): Promise<void> {
  for (let at = 0; at < count; at++) {
    const name = crypto.randomUUID();
    await window.terminal.add({ ...access, osType: 0, name, host: name });
  }
}

async function timeKeys(beside: () => unknown = () => {}): Promise<number[]> {
  const times: number[] = [];
  for (let typed = 1; typed <= KEYS; typed++) {
    const typedKey = timeDrawn(PROMPT + 'x'.repeat(typed), () => press('x'));
    void beside();
    times.push(await typedKey);
    await wait(50);
  }
  await press('ctrl+u');
  return times;
}
