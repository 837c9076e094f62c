import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { quoteExecArgument } from '../../common/desktop_entry';
import { writeWholeFile } from '../../common/whole_file';
import { registryTool } from './login_item';
import { type RunTool, runTool } from './tools';

const DESKTOP_ENTRY = 'kv-term.desktop';
/** A tool of the desktop that takes longer than this has hung, and is ended. */
const TOOL_LIMIT_MS = 10_000;

/**
 * The command that the system starts for addresses with a scheme. The address is added as its last argument.
 */
export interface AddressHandler {
  scheme: string;
  command: string[];
}

/**
 * The command that handles addresses, which any web page may have written. On Windows it is the running
 * program without its launcher. The launcher is a command file, and Windows would replace every `%NAME%` in
 * an address by a variable.
 */
export function addressCommand(
  launcher: string,
  platform: NodeJS.Platform = process.platform,
  [program = '', script = ''] = process.argv,
): string[] {
  return platform === 'win32' ? [program, script] : [launcher];
}

/** Makes the system start this program for addresses with a scheme. */
export async function takeAddresses(
  handler: AddressHandler,
  platform: NodeJS.Platform = process.platform,
  run: RunTool = runTool,
): Promise<void> {
  if (platform === 'linux') await writeDesktopEntry(handler, run);
  else if (platform === 'darwin') {
    if (!existsSync(macosApplet(handler.scheme))) await makeMacosApplet(handler, run);
  } else if (!(await isInRegistry(handler, run))) await writeToRegistry(handler, run);
}

/**
 * Registers the program with a Linux desktop. That is done at each start, since another program may have
 * taken over the addresses.
 */
async function writeDesktopEntry({ scheme, command }: AddressHandler, run: RunTool): Promise<void> {
  const folder = join(homedir(), '.local/share/applications');
  const file = join(folder, DESKTOP_ENTRY);
  const entry = [
    '',
    '[Desktop Entry]',
    'Name=KV-Term',
    `Exec=${command.map(quoteExecArgument).join(' ')} %u`,
    'Terminal=false',
    'Type=Application',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n');
  await mkdir(folder, { recursive: true });
  // The file is replaced as a whole, since the desktop may read it at any moment.
  if ((await readFile(file, 'utf8').catch(() => '')) !== entry) writeWholeFile(file, entry);
  for (const [tool, ...args] of [
    ['xdg-mime', 'default', DESKTOP_ENTRY, `x-scheme-handler/${scheme}`],
    ['update-desktop-database', folder],
  ] as const)
    await run(tool, args, { signal: AbortSignal.timeout(TOOL_LIMIT_MS) });
}

async function isInRegistry({ scheme, command }: AddressHandler, run: RunTool): Promise<boolean> {
  const query = ['query', `${classKey(scheme)}\\shell\\open\\command`, '/ve'];
  const found = await run(registryTool(), query).catch(() => '');
  return found.includes(windowsCommand(command));
}

async function writeToRegistry({ scheme, command }: AddressHandler, run: RunTool): Promise<void> {
  const key = classKey(scheme);
  for (const value of [
    [key, '/ve', '/d', `URL:${scheme}`],
    [key, '/v', 'URL Protocol', '/d', ''],
    [`${key}\\shell\\open\\command`, '/ve', '/d', windowsCommand(command)],
  ]) {
    await run(registryTool(), ['add', ...value, '/f']);
  }
}

const classKey = (scheme: string) => `HKCU\\Software\\Classes\\${scheme}`;
const windowsCommand = (command: string[]) => [...command, '%1'].map((part) => `"${part}"`).join(' ');

const macosApplet = (scheme: string) =>
  join(process.env.HOME ?? '/', 'Library', 'Application Support', 'kv-term', `${scheme}.app`);

/**
 * Creates a small application that takes addresses and starts the program, since macOS gives addresses only
 * to applications.
 */
async function makeMacosApplet({ scheme, command }: AddressHandler, run: RunTool): Promise<void> {
  const applet = macosApplet(scheme);
  const start = command.map((part) => `quoted form of ${JSON.stringify(part)}`).join(' & " " & ');
  const lines = [
    'on open location address',
    `do shell script ${start} & " " & quoted form of address & " > /dev/null 2>&1 &"`,
    'end open location',
  ];
  await run('/usr/bin/osacompile', ['-o', applet, ...lines.flatMap((line) => ['-e', line])]);
  const types = JSON.stringify([{ CFBundleURLName: scheme, CFBundleURLSchemes: [scheme] }]);
  await run('/usr/bin/plutil', [
    '-replace',
    'CFBundleURLTypes',
    '-json',
    types,
    join(applet, 'Contents', 'Info.plist'),
  ]);
  // After it has been opened once, macOS knows which addresses it takes.
  await run('/usr/bin/open', ['-g', applet]);
}
