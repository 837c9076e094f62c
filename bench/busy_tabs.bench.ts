// A key typed beside tabs that nobody looks at and that never stop printing, beside the same key typed alone.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { PROMPT, startSshServer } from '../test/peers/sshd';
import { startMeasuredProgram } from './measured_program';
import { compareSlowest } from './report';
import { openTypedPane } from './typed_pane';

const TABS = 50;
const KEYS = 60;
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

const alone = await timeKeys();
const profile = join(server.home, '.bash_profile');
writeFileSync(profile, BUSY);
for (let tab = 0; tab < TABS; tab++) {
  await press('ctrl+shift+t');
  await wait(500);
}
writeFileSync(profile, `PS1='${PROMPT}'\n`);
await press('ctrl+shift+t');
await wait(5000);
compareSlowest(`typed key beside ${TABS} busy tabs, to alone`, await timeKeys(), alone, 'at most 20 ms more');

await program.stop();
await server.stop();

async function timeKeys(): Promise<number[]> {
  const times: number[] = [];
  for (let typed = 1; typed <= KEYS; typed++) {
    times.push(await timeDrawn(PROMPT + 'x'.repeat(typed), () => press('x')));
    await wait(50);
  }
  await press('ctrl+u');
  return times;
}
