/** Takes the picture at the head of the README: the program at work on a server of its own. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { englishLabel } from './e2e/label';
import { startProgram } from './e2e/program';
import { startSshServer } from './peers/sshd';

const FILE = resolve(import.meta.dirname, '../docs/program.png');
/**
 * The access log comes to 2700 lines, 3 times 900, of which `tail` below shows the last three.
 */
const SITE = {
  'index.html': '<h1>Shop</h1>\n',
  'robots.txt': 'User-agent: *\n',
  'assets/logo.svg': '<svg/>\n',
  'assets/shop.css': 'body { margin: 0 }\n',
  'logs/access.log': 'GET / 200\nGET /assets/shop.css 200\nGET /basket 404\n'.repeat(900),
};
/** Group by group; only the first one is ever connected. */
const HOSTS = { Shop: ['web-01', 'web-02', 'db-01'], Office: ['files', 'mail'] };

const [server, program] = await Promise.all([
  startSshServer(),
  startProgram({ env: { LANG: 'en_GB.UTF-8' } }),
]);
try {
  for (const [name, text] of Object.entries(SITE)) {
    const path = join(server.home, 'site', name);
    // For `assets/logo.svg` this is `site/assets`; `recursive` also accepts a folder that an
    // earlier file has made.
    mkdirSync(join(path, '..'), { recursive: true });
    writeFileSync(path, text);
  }
  // Written before the login, since the shell reads it only as it starts. It replaces `\w` with
  // the current folder.
  writeFileSync(join(server.home, '.bash_profile'), "PS1='web-01:\\w\\$ '\n");
  server.trustIn(program.dataDir);
  const { page, display } = program;
  await display.run('wmctrl', '-r', ':ACTIVE:', '-e', '0,100,60,1366,768');
  const { host, port, user, privateKey } = server;
  // The function runs inside the page and sees no constants from here, so all it needs goes in as
  // an argument.
  await page.evaluate(
    async ([login, homeDir, groups]) => {
      for (const [name, hosts] of Object.entries(groups)) {
        await window.termGroup.add('', name, name);
        for (const host of hosts) {
          const isReal = host === 'web-01';
          // Spread after `login`, this replaces the real address for all but `web-01`: `web-02`
          // gets `web-02.example.org` and port 22.
          const place = isReal ? {} : { host: `${host}.example.org`, port: 22 };
          await window.terminal.add({
            ...login,
            ...place,
            groupId: name,
            osType: 0,
            homeDir,
            proxyType: 0,
            auType: 1,
            name: host,
          });
        }
      }
    },
    [{ host, port, user, privateKey }, join(server.home, 'site'), HOSTS] as const,
  );
  await page.getByRole('treeitem', { name: 'Shop' }).click();
  await page.getByRole('treeitem', { name: 'web-01' }).dblclick();
  await page.locator('.terminal-pane .xterm').waitFor();
  await page.getByRole('button', { name: englishLabel('terminal.monitor.Monitor') }).click();
  await page.getByText(englishLabel('word.memory')).first().waitFor();
  // Keys go to whatever has the focus, and the click on the monitor's button took it from the
  // terminal.
  await page.locator('.terminal-pane .xterm').click();
  for (const command of ['cd site', 'clear', 'ls -l --color', 'tail -n 3 logs/access.log', 'df -h /']) {
    await page.keyboard.type(command);
    await page.keyboard.press('Enter');
    // Nothing here looks at the output, so each command gets half a second to print before the
    // next is typed.
    await page.waitForTimeout(500);
  }
  // The monitor draws the last seconds.
  await page.waitForTimeout(12_000);
  await page.screenshot({ path: FILE });
  console.log(FILE);
} finally {
  // Also reached when a step above throws, so that neither the program nor the server outlives the
  // script.
  await Promise.all([program.stop(), server.stop()]);
}
