/** Finds the files that the system's file manager has placed on the clipboard. */
import { execFile } from 'node:child_process';
import { realpath, stat } from 'node:fs/promises';
import { win32 } from 'node:path';
import { promisify } from 'node:util';
import { sha256 } from '../../common/digest';
import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import type { ShellClipboard } from '../../shell/types';
import { resolveWindowsPowerShellLocation } from '../windows_powershell';
import {
  baseFormat,
  type ClipboardFormatContent,
  filterAbsoluteClipboardPaths,
  filterExistingClipboardFilePaths,
  getClipboardFileFormats,
  MAX_CLIPBOARD_FILE_PATHS,
  parseClipboardFilePaths,
} from './file_paths';

/** Room for some thousand long paths. Anything larger is no list of files. */
const MAX_FORMAT_BYTES = 4 * 1024 * 1024;
const QUERY_TIMEOUT_MS = 5000;

/** Another program may be using the clipboard for a moment, so there are three attempts. */
const FILE_DROP_SCRIPT = [
  '[Console]::OutputEncoding = [System.Text.UTF8Encoding]::new($false)',
  'Add-Type -AssemblyName System.Windows.Forms',
  '$paths = @()',
  'for ($attempt = 0; $attempt -lt 3; $attempt += 1) { try { ' +
    '$paths = @([System.Windows.Forms.Clipboard]::GetFileDropList() ' +
    `| Select-Object -First ${MAX_CLIPBOARD_FILE_PATHS} ` +
    '| ForEach-Object { $_.ToString() }); break } catch { ' +
    'if ($attempt -eq 2) { throw }; Start-Sleep -Milliseconds 50 } }',
  '[Console]::Out.Write((ConvertTo-Json -InputObject $paths -Compress))',
].join('; ');

export async function readClipboardFiles(clipboard: ShellClipboard, platform: string): Promise<string[]> {
  const paths = await listFiles(clipboard, platform);
  // Further paths would silently be missing after the paste, so too many are refused.
  if (paths.length === MAX_CLIPBOARD_FILE_PATHS)
    throw new CodedError(say('CLIPBOARD_TOO_MANY', { max: paths.length }), 'CLIPBOARD_TOO_MANY');
  return filterExistingClipboardFilePaths(paths);
}

/**
 * A mark that changes when other files are copied, or the same ones again if the desktop tells when. Empty if
 * there are no files.
 */
export async function markOfClipboardFiles(clipboard: ShellClipboard, platform: string): Promise<string> {
  const paths = await listFiles(clipboard, platform);
  return paths.length === 0 ? '' : sha256(JSON.stringify([await clipboard.takenAt?.(), paths]));
}

async function listFiles(clipboard: ShellClipboard, platform: string): Promise<string[]> {
  const dropped = platform === 'win32' ? await readWindowsFileDropList().catch(() => []) : [];
  const first = filterAbsoluteClipboardPaths(dropped, platform);
  return first.length > 0 ? first : parseClipboardFilePaths(await readFormats(clipboard, platform), platform);
}

/**
 * Reads each wanted format both as bytes and as text, since desktops differ in which of the two they fill.
 */
async function readFormats(clipboard: ShellClipboard, platform: string): Promise<ClipboardFormatContent[]> {
  const offered = new Map((await clipboard.formats()).map((format) => [baseFormat(format), format]));
  const contents: ClipboardFormatContent[] = [];
  for (const wanted of getClipboardFileFormats(platform)) {
    const format = offered.get(baseFormat(wanted));
    if (!format) continue;
    for (const read of [() => clipboard.readBytes(format), () => clipboard.readText(format)]) {
      const data = await read().catch(() => '');
      if (data.length > 0 && Buffer.byteLength(data) <= MAX_FORMAT_BYTES) contents.push({ format, data });
    }
  }
  return contents;
}

async function readWindowsFileDropList(): Promise<string[]> {
  const { stdout } = await promisify(execFile)(
    await findTrustedPowerShell(),
    ['-NoLogo', '-NoProfile', '-NonInteractive', '-STA', '-Command', FILE_DROP_SCRIPT],
    { encoding: 'utf8', timeout: QUERY_TIMEOUT_MS, maxBuffer: MAX_FORMAT_BYTES, windowsHide: true },
  );
  return parseFileDropList(stdout);
}

/** A single path is printed as plain text, not as a list. */
function parseFileDropList(output: string): string[] {
  const text = output.replace(/^\ufeff/, '').trim();
  if (text === '') return [];
  const paths: unknown[] = [JSON.parse(text)].flat();
  return paths.filter((path) => typeof path === 'string').slice(0, MAX_CLIPBOARD_FILE_PATHS);
}

let trustedPowerShell: Promise<string> | undefined;

function findTrustedPowerShell(): Promise<string> {
  trustedPowerShell ??= resolveTrustedPowerShell(process.env.SystemRoot);
  return trustedPowerShell;
}

/** Throws if a link on the way leads out of the system's folder. */
async function resolveTrustedPowerShell(systemRoot: string | undefined): Promise<string> {
  const location = resolveWindowsPowerShellLocation(systemRoot);
  if (!location) throw new Error('SystemRoot 不是受信任的本机绝对路径');
  const [root, executable] = await Promise.all([
    realpath(location.systemRoot),
    realpath(location.executablePath),
  ]);
  const expected = resolveWindowsPowerShellLocation(stripPrefix(root))?.executablePath ?? '';
  if (!expected || comparable(executable) !== comparable(expected))
    throw new Error('PowerShell 不在 SystemRoot 的固定系统位置');
  if (!(await stat(executable)).isFile()) throw new Error('系统 PowerShell 路径不是文件');
  return executable;
}

const stripPrefix = (path: string) => path.replace(/^\\\\\?\\/, '');
const comparable = (path: string) => stripPrefix(win32.normalize(path)).toLowerCase();
