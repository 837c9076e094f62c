import { redactAgentText } from '../../policy/redaction';
import type { Fields } from '../calls/request';
import { MAX_COMMAND_LENGTH, MAX_REASON_LENGTH, readLimits, requireText } from '../commands/command';
import { LocalAgentError, orRefuse } from './errors';

export interface WorkspaceCommand {
  command: string;
  /** The folder that the command begins in. The command can reach anything that the person can. */
  cwd: string;
  /** Why no other tool would do, in the model's words. */
  missingCapability: string;
  timeoutMs?: number | undefined;
  maxOutputChars?: number | undefined;
}

const MAX_PATH_LENGTH = 32_767;

const REFUSED_PROGRAMS = [
  ...['sudo', 'doas', 'su', 'runas'],
  ...['rm', 'rmdir', 'del', 'erase', 'rd', 'remove-item', 'ri', 'clear-content'],
  ...['format', 'mkfs(?:\\.\\w+)?', 'diskpart', 'fdisk', 'dd', 'shutdown', 'reboot', 'poweroff'],
  ...['chmod', 'chown', 'icacls', 'takeown', 'reg', 'bcdedit', 'vssadmin', 'cipher', 'sdelete'],
];

/**
 * Patterns of refused commands, compared in small letters and without quotes. They are coarse: a program's
 * name is refused wherever it stands as a word.
 */
const REFUSED = [
  new RegExp(
    `(?:^|[\\s;&|()])(?:[^\\s;&|()]*[\\\\/])?(?:${REFUSED_PROGRAMS.join('|')})(?:\\.(?:exe|com|cmd|bat))?(?=\\s|$)`,
  ),
  // Another shell would hide what the command is to do.
  /invoke-expression|encodedcommand|executionpolicy\s+bypass|start-process.*-verb\s+runas/s,
  /\b(?:bash|sh|zsh|cmd|powershell|pwsh)\s+(?!\s).*(?:-c|\/c|-command)\b/,
  // The download would be run at once.
  /(?:curl|wget|invoke-webrequest).*\|/s,
  // A function that starts itself twice, without an end.
  /:\s*\(\s*\)\s*\{/,
];

export function validateLocalAgentCommand(input: Fields) {
  const { command, cwd, missingCapability } = orRefuse('LOCAL_REQUEST_INVALID', () => ({
    command: requireText(input.command, MAX_COMMAND_LENGTH, /[\0\r]/),
    cwd: requireText(input.cwd, MAX_PATH_LENGTH, /\0/),
    missingCapability: requireText(input.missingCapability, MAX_REASON_LENGTH, /[\0\r\n]/),
  }));
  if (redactAgentText(command) !== command) throw new LocalAgentError('LOCAL_REQUEST_INVALID');
  const plain = command.toLowerCase().replace(/["'`]/g, '');
  if (REFUSED.some((pattern) => pattern.test(plain))) throw new LocalAgentError('LOCAL_AGENT_COMMAND_DENIED');
  const limits = orRefuse('LOCAL_REQUEST_INVALID', () => readLimits(input));
  return { command, cwd, missingCapability, ...limits };
}
