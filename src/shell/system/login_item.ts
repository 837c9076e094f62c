import { mkdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, win32 } from 'node:path';
import { quoteExecArgument } from '../../common/desktop_entry';
import { writeWholeFile } from '../../common/whole_file';
import { type RunTool, runTool } from './tools';

export interface LoginItem {
  name: string;
  executable: string;
  /** Further arguments for the start. */
  args: string[];
  enabled: boolean;
  hidden: boolean;
}

/** With this argument, the program starts minimised. */
const HIDDEN = '--hidden';

/** Makes the program start with the person's session, or stops that. */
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

/**
 * Updates an existing entry to the program's present location. If the person has removed the entry, it stays
 * removed.
 */
export async function renewLoginItem(
  item: LoginItem,
  platform: NodeJS.Platform = process.platform,
  run: RunTool = runTool,
): Promise<void> {
  if (platform === 'linux') {
    const file = autostartFile(item);
    const entry = await readFile(file, 'utf8').catch(() => '');
    // Only this line changes. Others may come from the desktop, which can switch an entry off by one of its
    // own.
    const renewed = entry.replace(/^Exec=.*$/m, () => execLine(item));
    if (renewed !== entry) writeWholeFile(file, renewed);
  } else if (platform === 'darwin') {
    await run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', MACOS_RENEWAL, JSON.stringify(item)]);
  } else {
    const found = await run(registryTool(), ['query', RUN_KEY, '/v', item.name]).catch(() => '');
    if (found && !found.includes(windowsCommand(item))) await writeRunKey(item, run);
  }
}

const autostartFile = ({ name }: LoginItem) =>
  join(process.env.XDG_CONFIG_HOME ?? join(homedir(), '.config'), 'autostart', `${name}.desktop`);

function execLine({ executable, args, hidden }: LoginItem): string {
  return `Exec=${[executable, ...args].map(quoteExecArgument).join(' ')}${hidden ? ` ${HIDDEN}` : ''}`;
}

async function writeAutostart(item: LoginItem): Promise<void> {
  const file = autostartFile(item);
  if (!item.enabled) return rm(file, { force: true });
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${item.name}`,
    execLine(item),
    'Terminal=false',
    '',
  ];
  await mkdir(dirname(file), { recursive: true });
  writeWholeFile(file, lines.join('\n'));
}

const MACOS_SCRIPT = `
function run([text]) {
  const { name, executable, enabled, hidden } = JSON.parse(text);
  const events = Application('System Events');
  const present = events.loginItems.whose({ name });
  if (present.length > 0) present[0].delete();
  if (enabled) events.loginItems.push(events.LoginItem({ name, path: executable, hidden }));
}`;

const MACOS_RENEWAL = `
function run([text]) {
  const { name, executable, hidden } = JSON.parse(text);
  const events = Application('System Events');
  const present = events.loginItems.whose({ name });
  if (present.length === 0 || present[0].path() === executable) return;
  present[0].delete();
  events.loginItems.push(events.LoginItem({ name, path: executable, hidden }));
}`;

/** The registry key with the programs that start with the person's session. */
const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

/** To remove the value, it is written first: removing one that doesn't exist counts as a failure. */
async function writeRunKey(item: LoginItem, run: RunTool): Promise<void> {
  const { name, enabled } = item;
  await run(registryTool(), ['add', RUN_KEY, '/v', name, '/d', windowsCommand(item), '/f']);
  if (!enabled) await run(registryTool(), ['delete', RUN_KEY, '/v', name, '/f']);
}

function windowsCommand({ executable, args, hidden }: LoginItem): string {
  return [executable, ...args].map((part) => `"${part}"`).join(' ') + (hidden ? ` ${HIDDEN}` : '');
}

export function registryTool(): string {
  return win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe');
}
