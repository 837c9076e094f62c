import { mkdir, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, win32 } from 'node:path';
import { quoteExecArgument } from '../../common/desktop_entry';
import { type RunTool, runTool } from './tools';

export interface LoginItem {
  name: string;
  executable: string;
  enabled: boolean;
  hidden: boolean;
}

/** With this argument the program starts without coming to the front. */
const HIDDEN = '--hidden';

/** Registers the program to start with the person's session, or takes that back. */
export async function setLoginItem(
  item: LoginItem,
  platform: NodeJS.Platform = process.platform,
  run: RunTool = runTool,
): Promise<void> {
  if (platform === 'linux') await writeAutostart(item);
  else if (platform === 'darwin')
    await run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', MACOS_SCRIPT, JSON.stringify(item)]);
  else await writeRunKey(item, run);
}

async function writeAutostart({ name, executable, enabled, hidden }: LoginItem): Promise<void> {
  const folder = join(process.env.XDG_CONFIG_HOME ?? join(homedir(), '.config'), 'autostart');
  const file = join(folder, `${name}.desktop`);
  if (!enabled) return rm(file, { force: true });
  const command = quoteExecArgument(executable) + (hidden ? ` ${HIDDEN}` : '');
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${command}`,
    'Terminal=false',
    '',
  ];
  await mkdir(folder, { recursive: true });
  await writeFile(file, lines.join('\n'));
}

const MACOS_SCRIPT = `
function run([text]) {
  const { name, executable, enabled, hidden } = JSON.parse(text);
  const events = Application('System Events');
  const present = events.loginItems.whose({ name });
  if (present.length > 0) present[0].delete();
  if (enabled) events.loginItems.push(events.LoginItem({ name, path: executable, hidden }));
}`;

/** The registry's list of what starts with the person's session. */
const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

/** Written also before it is removed, since removing what is not there counts as a failure. */
async function writeRunKey({ name, executable, enabled, hidden }: LoginItem, run: RunTool): Promise<void> {
  const command = `"${executable}"${hidden ? ` ${HIDDEN}` : ''}`;
  await run(registryTool(), ['add', RUN_KEY, '/v', name, '/d', command, '/f']);
  if (!enabled) await run(registryTool(), ['delete', RUN_KEY, '/v', name, '/f']);
}

export function registryTool(): string {
  return win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe');
}
