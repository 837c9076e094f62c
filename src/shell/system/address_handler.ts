import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { quoteExecArgument } from '../../common/desktop_entry';
import { writeWholeFile } from '../../common/whole_file';
import { registryTool } from './login_item';
import { type RunTool, runTool } from './tools';

const DESKTOP_ENTRY = 'kv-term.desktop';
/** A desktop's tool that hangs must not outlive its use. */
const TOOL_LIMIT_MS = 10_000;

/** What the system starts for an address of a scheme; the address follows as the last argument. */
export interface AddressHandler {
  scheme: string;
  command: string[];
}

/**
 * What takes an address that any web page may have written. Windows runs its command files through its shell,
 * which fills in each `%NAME%` of such a text: there it is the running program itself, without the launcher.
 */
export function addressCommand(
  launcher: string,
  platform: NodeJS.Platform = process.platform,
  [program = '', script = ''] = process.argv,
): string[] {
  return platform === 'win32' ? [program, script] : [launcher];
}

/** Has the system start this program for addresses of a scheme from now on. */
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

/** The desktop is told each time: another program may have taken the addresses since. */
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
  // The desktop may read it at any moment.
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

/** macOS gives addresses to applications only, so a small one takes them and starts the program. */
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
  // Opening it once makes the system read what it can open.
  await run('/usr/bin/open', ['-g', applet]);
}
