import { type ExecFileOptionsWithStringEncoding, execFile } from 'node:child_process';
import { CodedError } from '../../common/errors';
import { parseTerminalFontFamily } from '../../rules/terminal_theme';
import { resolveWindowsPowerShellLocation } from '../windows_powershell';

/** This error has a code and no text, since no path and no output of the query may reach the page. */
export class SystemFontQueryError extends CodedError {
  constructor(code: 'SYSTEM_FONTS_UNSUPPORTED' | 'SYSTEM_FONTS_TIMEOUT' | 'SYSTEM_FONTS_READ_FAILED') {
    super('System fonts are unavailable.', code);
  }
}

/** Starts a program without a shell. */
type Execute = (
  executable: string,
  args: string[],
  options: ExecFileOptionsWithStringEncoding,
  ended: (error: Error | null, output: string) => void,
) => { stdin: { end(): void } | null };

interface FontReaderOptions {
  platform?: string;
  environment?: NodeJS.ProcessEnv;
  execute?: Execute;
}

interface FontQueryCommand {
  executable: string;
  args: string[];
  /** The output is either a JSON array, or has one name in each line. */
  format: 'json' | 'lines';
}

const QUERY_TIMEOUT_MS = 8000;
/** The names of some thousand fonts take a tenth of this. */
const MAX_OUTPUT_BYTES = 2 * 1024 * 1024;

const WINDOWS_SCRIPT = [
  `$ErrorActionPreference = 'Stop'`,
  '[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding($false)',
  'Add-Type -AssemblyName PresentationCore',
  '$families = @([System.Windows.Media.Fonts]::SystemFontFamilies | ForEach-Object { $_.Source })',
  '[Console]::WriteLine((ConvertTo-Json -InputObject $families -Compress))',
].join('; ');
const MAC_SCRIPT =
  'ObjC.import("AppKit"); JSON.stringify(ObjC.deepUnwrap($.NSFontManager.sharedFontManager.availableFontFamilies));';

/**
 * The variables that the query gets. None of them holds a search path or credentials, or changes how a
 * program loads.
 */
const WINDOWS_ENVIRONMENT = ['SystemRoot', 'WINDIR', 'USERPROFILE', 'LOCALAPPDATA', 'APPDATA', 'TEMP', 'TMP'];
const POSIX_ENVIRONMENT = [
  'HOME',
  'TMPDIR',
  'LANG',
  'LC_ALL',
  'LC_CTYPE',
  'XDG_DATA_HOME',
  'XDG_CONFIG_HOME',
  'XDG_CACHE_HOME',
  'XDG_DATA_DIRS',
  'FONTCONFIG_FILE',
  'FONTCONFIG_PATH',
];

/** Gives the names of the installed font families, as the terminal's font setting needs them. */
export const getSystemFontFamilies = createSystemFontReader();

/** Asks the system again each time. Callers that come during a query share its answer. */
export function createSystemFontReader(options: FontReaderOptions = {}): () => Promise<string[]> {
  const { platform = process.platform, environment = process.env, execute = execFile as Execute } = options;
  let running: Promise<string[]> | null = null;

  const query = async () => {
    try {
      const command = getCommand(platform, environment);
      const output = await runQuery(command, getQueryEnvironment(platform, environment), execute);
      return parseFamilies(output, command.format);
    } catch (error) {
      throw error instanceof SystemFontQueryError ? error : readFailed();
    }
  };
  return async () => {
    if (!running) {
      running = query();
      const clear = () => {
        running = null;
      };
      running.then(clear, clear);
    }
    return [...(await running)];
  };
}

function getCommand(platform: string, environment: NodeJS.ProcessEnv): FontQueryCommand {
  switch (platform) {
    case 'win32': {
      const location = resolveWindowsPowerShellLocation(environment.SystemRoot ?? environment.WINDIR);
      if (!location) throw readFailed();
      const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', WINDOWS_SCRIPT];
      return { executable: location.executablePath, args, format: 'json' };
    }
    case 'darwin': {
      const args = ['-l', 'JavaScript', '-e', MAC_SCRIPT];
      return { executable: '/usr/bin/osascript', args, format: 'json' };
    }
    case 'linux':
      // `fc-list` itself replaces the backslash and the "n" by a line break.
      return { executable: '/usr/bin/fc-list', args: ['--format=%{family[0]}\\n'], format: 'lines' };
    default:
      throw new SystemFontQueryError('SYSTEM_FONTS_UNSUPPORTED');
  }
}

function getQueryEnvironment(platform: string, source: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const names = platform === 'win32' ? WINDOWS_ENVIRONMENT : POSIX_ENVIRONMENT;
  return Object.fromEntries(
    names.flatMap((name) => (source[name] === undefined ? [] : [[name, source[name]]])),
  );
}

function runQuery(command: FontQueryCommand, env: NodeJS.ProcessEnv, execute: Execute): Promise<string> {
  const options: ExecFileOptionsWithStringEncoding = {
    env,
    encoding: 'utf8',
    timeout: QUERY_TIMEOUT_MS,
    maxBuffer: MAX_OUTPUT_BYTES,
    killSignal: 'SIGKILL',
    shell: false,
    windowsHide: true,
  };
  return new Promise((resolve, reject) => {
    const child = execute(command.executable, command.args, options, (error, output) => {
      // If the process was killed for another reason, such as too much output, the error says so itself.
      const timedOut = error && 'killed' in error && error.killed === true;
      if (timedOut) reject(new SystemFontQueryError('SYSTEM_FONTS_TIMEOUT'));
      else if (error) reject(readFailed());
      else resolve(output);
    });
    child.stdin?.end();
  });
}

function parseFamilies(output: string, format: FontQueryCommand['format']): string[] {
  if (Buffer.byteLength(output) > MAX_OUTPUT_BYTES) throw readFailed();
  const text = output.replace(/^\ufeff/, '');
  const names: unknown = format === 'json' ? JSON.parse(text) : text.split(/\r?\n/);
  if (!Array.isArray(names)) throw readFailed();
  const families = new Map<string, string>();
  for (const name of names) {
    const family = parseTerminalFontFamily(name);
    if (family && !families.has(family.toLowerCase())) families.set(family.toLowerCase(), family);
  }
  return [...families.values()].sort(new Intl.Collator(undefined, { sensitivity: 'base' }).compare);
}

const readFailed = () => new SystemFontQueryError('SYSTEM_FONTS_READ_FAILED');
