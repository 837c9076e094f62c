import type { Client } from 'ssh2';
import type { ShellActivity } from '../../types/shell_activity';
import { isShellName, showsOtherShells, takesLinesAsText } from '../process/shell_names';
import { isAtPrompt } from '../process/shell_prompt';
import { askServer } from './ask_server';

/**
 * Lists every process that has a terminal: id, parent, group, session, the group in the terminal's
 * foreground, the signals that it ignores, state and name. For the shell, the script also prints what tells
 * whether it waits for a command. The shell is found by its parent: the server's process for this connection
 * has started both the shell and this script.
 */
const SCRIPT = `
echo "parent $PPID"
modes=
for folder in /proc/[0-9]*; do
  { read -r line <"$folder/stat"; } 2>/dev/null || continue
  set -- \${line##*) }
  [ "\${5:-0}" = 0 ] || [ "$1" = Z ] && continue
  ignored=0
  while read -r key value; do [ "$key" = SigIgn: ] && ignored=$value; done 2>/dev/null <"$folder/status"
  name=\${line#*(}
  echo "\${folder#/proc/} $2 $3 $4 $6 $ignored $1 \${name%)*}"
  [ "$2 $4" = "$PPID \${folder#/proc/}" ] || continue
  modes=$(stty -a <"$folder/fd/0" 2>/dev/null)
  echo "program $(readlink "$folder/exe" 2>/dev/null)"
  echo "call $(cat "$folder/syscall" 2>/dev/null)"
done
echo "modes $modes"
echo end
`;
/** A person who closes a server waits for the answer, so a line that takes longer counts as no answer. */
const LIMIT_MS = 2500;

/** What runs in the connection's shell; null where the server doesn't tell. */
export async function findShellActivity(client: Client): Promise<ShellActivity | null> {
  try {
    return readShellActivity(await askServer(client, 'exec sh', LIMIT_MS, SCRIPT));
  } catch {
    return null;
  }
}

function readShellActivity(answer: string): ShellActivity | null {
  const [listing = '', modes = ''] = answer.split('\nmodes ');
  // Start files may print something first.
  const parent = /^parent (\d+)$/m.exec(answer)?.[1];
  if (!parent || !modes.endsWith('\nend\n')) return null;
  const processes = listing.split('\n').flatMap((line) => {
    const fields = /^(\d+) (\d+) (\d+) (\d+) (-?\d+) ([\da-f]+) (\S) (.*)$/.exec(line);
    if (!fields) return [];
    const [, id = '', parentId, group = '', session, foreground, ignored = '', state = '', name = ''] =
      fields;
    const outlasts = Number.parseInt(ignored.slice(-1), 16) % 2 === 1 || showsOtherShells(name);
    return [{ id, parentId, group, session, foreground, outlasts, state, name }];
  });
  const told = (name: string) => new RegExp(`^${name} (.+)$`, 'm').exec(listing)?.[1] ?? '';
  const shell = processes.find(({ id, parentId, session }) => parentId === parent && session === id);
  if (!shell) return null;
  // A program that was started with `exec` takes the place of the shell.
  const isShell = isShellName(shell.name);
  const isForeground = shell.foreground === shell.group;
  const atPrompt = () => isAtPrompt({ ...shell, modes, program: told('program'), call: told('call') });
  const isWaiting = isShell && (!isForeground || atPrompt());
  const programs = processes.filter(
    ({ id, group, session, outlasts }) =>
      session === shell.id && id === group && !(id === shell.id && isWaiting) && !outlasts,
  );
  const holder = processes.find(({ id }) => id === shell.foreground);
  return {
    isIdle: isWaiting && isForeground,
    programs: programs.map(({ name }) => name),
    takesLinesAsText: takesLinesAsText(holder?.name ?? ''),
  };
}
