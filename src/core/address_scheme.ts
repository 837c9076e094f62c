import { execFile } from 'node:child_process';
import { mkdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { writeWholeFile } from '../class/storage/whole_file';
import { quoteExecArgument } from '../common/desktop_entry';
import { messageOf } from '../common/errors';
import type { Shell } from '../shell/types';

/** Addresses of this scheme are how the browser hands a finished cloud login back to the program. */
export const ADDRESS_SCHEME = 'kv';

const DESKTOP_ENTRY = 'kv-term.desktop';
/** A desktop's tool that hangs must not outlive its use. */
const TOOL_TIMEOUT_MS = 10_000;

const runTool = promisify(execFile);

/** Makes this program the system's handler of its addresses. Without it only the cloud login is missing. */
export async function registerAddressScheme(shell: Shell): Promise<void> {
  try {
    if (shell.facts.platform === 'linux') await registerDesktopEntry(shell.facts.executable);
    else if (!(await shell.isDefaultHandler(ADDRESS_SCHEME))) {
      if (shell.facts.packaged) await shell.setDefaultHandler(ADDRESS_SCHEME);
      else await shell.setDefaultHandler(ADDRESS_SCHEME, process.execPath, [process.cwd()]);
    }
  } catch (error) {
    console.error('登录回调地址注册失败：', messageOf(error));
  }
}

async function registerDesktopEntry(executable: string): Promise<void> {
  const folder = join(homedir(), '.local/share/applications');
  await mkdir(folder, { recursive: true });
  const file = join(folder, DESKTOP_ENTRY);
  const entry = desktopEntry(executable);
  // The desktop may read it at any moment.
  if ((await readFile(file, 'utf8').catch(() => '')) !== entry) writeWholeFile(file, entry);
  const options = { timeout: TOOL_TIMEOUT_MS };
  await runTool('xdg-mime', ['default', DESKTOP_ENTRY, `x-scheme-handler/${ADDRESS_SCHEME}`], options);
  await runTool('update-desktop-database', [folder], options);
}

function desktopEntry(executable: string): string {
  return [
    '',
    '[Desktop Entry]',
    'Name=KV-Term',
    `Exec=${quoteExecArgument(executable)} %u`,
    'Terminal=false',
    'Type=Application',
    `MimeType=x-scheme-handler/${ADDRESS_SCHEME};`,
    '',
  ].join('\n');
}
