/*
 * Chooses the placeholder of an argument field from the shell, the field's place, counted from 0,
 * and the text in the field before it. A command comes first where one must follow, then a fixed
 * example for the place, and otherwise a general hint.
 */
import type { LocalShell } from '../../../types/local_profile';
import { t } from '../../locales';

const EXAMPLES: Partial<Record<LocalShell, readonly string[]>> = {
  cmd: ['/c', '/d'],
  powershell: ['-NoExit', '-Command'],
  posix: ['-l', '-i'],
};

/** Arguments of each shell that are followed by a whole command. */
const TAKES_COMMAND: Partial<Record<LocalShell, RegExp>> = {
  cmd: /^\/[ck]$/,
  powershell: /^-command$/,
  posix: /^-[il]*c[il]*$/,
};

/** An example for a shell's argument, depending on the one before it. */
export function argumentHint(shell: LocalShell, place: number, before: string | undefined): string {
  const last = before?.trim().toLowerCase();
  const takesCommand = last !== undefined && TAKES_COMMAND[shell]?.test(last);
  // The first field of cmd suggests `/c`. While it is still empty, the second one suggests the
  // command that would follow.
  if (takesCommand || (shell === 'cmd' && place === 1 && last === '')) {
    const example = shell === 'powershell' ? 'Write-Output "ready"' : 'echo ready';
    return t('localWorkspace.argumentCommandPlaceholder', { example });
  }
  // The usual example for this place is `/d`, which would only repeat the argument before it.
  if (shell === 'cmd' && place === 1 && last === '/d')
    return t('localWorkspace.argumentExamplePlaceholder', { example: '/c' });
  if (place > 1) return t('localWorkspace.argumentValuePlaceholder');
  const example = EXAMPLES[shell]?.[place];
  return example
    ? t('localWorkspace.argumentExamplePlaceholder', { example })
    : t('localWorkspace.argumentCustomPlaceholder');
}
