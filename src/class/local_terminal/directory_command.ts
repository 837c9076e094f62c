/** Writes the one line that takes a running shell to a folder, as if the person had typed it. */

import { constants } from 'node:fs';
import { bytesOfText, holdsBytes } from '../../common/byte_names';
import { untilAborted } from '../../common/until_aborted';
import { LocalError } from '../../local/local_error';
import { localFileErrorCode, normalizeLocalFilePath } from '../../local/path';
import { sharedPathCalls } from '../../local/shared_path_calls';
import { programOf, takesFolders } from '../../rules/folder_shells';
import type { LocalErrorCode } from '../../types/local_error_code';
import type { LocalPlatform, LocalShell } from '../../types/local_profile';

/** The shell as it was started. Its profile may have been changed since. */
export interface RunningShell {
  platform: LocalPlatform;
  shell: LocalShell;
  executable: string;
}

const MAX_COMMAND_BYTES = 65_536;
/** The longest line that the command prompt of Windows takes. */
const MAX_CMD_LENGTH = 8191;

/**
 * The command that takes the shell to a folder, by its real path. Throws if the folder doesn't exist or may
 * not be entered.
 */
export async function prepareLocalDirectoryCommand(
  selected: RunningShell,
  value: unknown,
  signal: AbortSignal,
  fileSystem = sharedPathCalls,
): Promise<string> {
  const ask = <T>(look: Promise<T>) => untilAborted(signal, look);
  try {
    const directory = normalizeLocalFilePath(value, selected.platform);
    // Checked first, so that a shell or a name that is refused anyway costs no access to the disk.
    buildLocalDirectoryCommand(selected, directory);
    const real = normalizeLocalFilePath(await ask(fileSystem.realpath(directory)), selected.platform);
    const entry = await ask(fileSystem.stat(real));
    if (!entry.isDirectory()) throw new LocalError('LOCAL_PATH_INVALID');
    const enter = selected.platform === 'win32' ? constants.R_OK : constants.R_OK | constants.X_OK;
    await ask(fileSystem.access(real, enter));
    return buildLocalDirectoryCommand(selected, real);
  } catch (error) {
    signal.throwIfAborted();
    if (error instanceof LocalError) throw error;
    // The system's error isn't passed on as the cause, since its text names the folder.
    throw new LocalError(directoryErrorCode(error));
  }
}

function directoryErrorCode(error: unknown): LocalErrorCode {
  const code = localFileErrorCode(error);
  switch (code) {
    case 'LOCAL_FILE_NOT_FOUND':
    case 'LOCAL_FILE_PERMISSION_DENIED':
    case 'LOCAL_CALLER_FORBIDDEN':
    case 'LOCAL_OPERATION_TIMEOUT':
    case 'LOCAL_PATH_INVALID':
      return code;
    case 'LOCAL_FILE_NOT_DIRECTORY':
    case 'LOCAL_SYMLINK_LOOP':
      return 'LOCAL_PATH_INVALID';
    default:
      return 'LOCAL_INTERNAL_ERROR';
  }
}

/** The folder's name is quoted, so that the shell never runs a part of it. */
export function buildLocalDirectoryCommand(selected: RunningShell, directory: string): string {
  // A control character would act as a key.
  if (/\p{Cc}/u.test(directory)) throw new LocalError('LOCAL_PATH_INVALID');
  const command = `${commandOf(selected, directory)}\r`;
  if (Buffer.byteLength(command) > MAX_COMMAND_BYTES) throw new LocalError('LOCAL_PATH_INVALID');
  return command;
}

function commandOf(selected: RunningShell, directory: string): string {
  const { shell, executable } = selected;
  if (!takesFolders(selected)) throw new LocalError('LOCAL_DIRECTORY_CHANGE_UNSUPPORTED');
  if (shell === 'powershell') return powerShellCommand(directory);
  if (shell === 'cmd') return cmdCommand(directory);
  // In zsh, "command" looks for a program and never runs the built-in "cd".
  const prefix = programOf(executable) === 'zsh' ? 'builtin' : 'command';
  if (holdsBytes(directory)) return `${prefix} cd "$(printf '${escapedBytes(directory)}')"`;
  return `${prefix} cd '${directory.replaceAll("'", "'\\''")}'`;
}

/**
 * Only characters can be typed into a terminal, so the bytes of a name from an older system are written as
 * octal numbers for `printf`.
 */
function escapedBytes(directory: string): string {
  const spell = (byte: number) => `\\${byte.toString(8).padStart(3, '0')}`;
  const bytes = bytesOfText(directory).toString('latin1');
  return bytes.replaceAll(/[^\w/.-]/g, (character) => spell(character.charCodeAt(0)));
}

/** The name is sent encoded, since PowerShell takes typographic quotes for the end of a text too. */
function powerShellCommand(directory: string): string {
  const encoded = Buffer.from(directory, 'utf16le').toString('base64');
  const decode = `([System.Text.Encoding]::Unicode.GetString([System.Convert]::FromBase64String('${encoded}')))`;
  return `Microsoft.PowerShell.Management\\Set-Location -LiteralPath ${decode}`;
}

/**
 * CMD replaces "%" and "!" even within quotes, and can't enter a network share, so such folders are refused.
 */
function cmdCommand(directory: string): string {
  if (!/^[a-z]:[\\/][^%!"]*$/i.test(directory)) throw new LocalError('LOCAL_DIRECTORY_CHANGE_UNSUPPORTED');
  const command = `cd /d "${directory}"`;
  if (command.length >= MAX_CMD_LENGTH) throw new LocalError('LOCAL_PATH_INVALID');
  return command;
}
