import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { registryTool } from './login_item';
import { type RunTool, runTool } from './tools';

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

export async function isAddressHandler(
  { scheme, command }: AddressHandler,
  platform: NodeJS.Platform = process.platform,
  run: RunTool = runTool,
): Promise<boolean> {
  if (platform === 'darwin') return existsSync(macosApplet(scheme));
  const found = await run(registryTool(), [
    'query',
    `${classKey(scheme)}\\shell\\open\\command`,
    '/ve',
  ]).catch(() => '');
  return found.includes(windowsCommand(command));
}

export async function setAddressHandler(
  { scheme, command }: AddressHandler,
  platform: NodeJS.Platform = process.platform,
  run: RunTool = runTool,
): Promise<void> {
  if (platform === 'darwin') return makeMacosApplet(scheme, command, run);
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
async function makeMacosApplet(scheme: string, command: string[], run: RunTool): Promise<void> {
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
