import type { Client } from 'ssh2';
import type { ShellActivity } from '../../types/shell_activity';
import { isShellName } from '../process/shell_names';
import { askServer } from './ask_server';

/**
 * The server's process for this connection has started the shell, and now also this script. It lists whatever has a
 * terminal: id, parent, group, session, the group in the terminal's foreground, the signals that it ignores, its name.
 */
const SCRIPT = `
echo "parent $PPID"
for folder in /proc/[0-9]*; do
  { read -r line <"$folder/stat"; } 2>/dev/null || continue
  set -- \${line##*) }
  [ "\${5:-0}" = 0 ] || [ "$1" = Z ] && continue
  ignored=0
  while read -r key value; do [ "$key" = SigIgn: ] && ignored=$value; done 2>/dev/null <"$folder/status"
  name=\${line#*(}
  echo "\${folder#/proc/} $2 $3 $4 $6 $ignored \${name%)*}"
done
echo end
`;
/** Whoever closes a server waits for it, and a line that needs longer counts as no answer. */
const LIMIT_MS = 2500;
/** They go on without their terminal, and that is what they are for. */
const OUTLASTING = /^(tmux: client|screen)$/;

/** Null where the server doesn't tell. */
export async function findShellActivity(client: Client): Promise<ShellActivity | null> {
  try {
    return readShellActivity(await askServer(client, 'exec sh', LIMIT_MS, SCRIPT));
  } catch {
    return null;
  }
}

export function readShellActivity(answer: string): ShellActivity | null {
  const lines = answer.split('\n');
  // Start files may print something first.
  const parent = /^parent (\d+)$/m.exec(answer)?.[1];
  if (!parent || !lines.includes('end')) return null;
  const processes = lines.flatMap((line) => {
    const fields = /^(\d+) (\d+) (\d+) (\d+) (-?\d+) ([\da-f]+) (.*)$/.exec(line);
    if (!fields) return [];
    const [, id = '', parentId, group = '', session, foreground, ignored = '', name = ''] = fields;
    const outlasts = Number.parseInt(ignored.slice(-1), 16) % 2 === 1 || OUTLASTING.test(name);
    return [{ id, parentId, group, session, foreground, outlasts, name }];
  });
  const shell = processes.find(({ id, parentId, session }) => parentId === parent && session === id);
  if (!shell) return null;
  // By `exec` a program takes the place of the shell.
  const isShell = isShellName(shell.name);
  const programs = processes.filter(
    ({ id, group, session, outlasts }) =>
      session === shell.id && id === group && !(id === shell.id && isShell) && !outlasts,
  );
  return { isIdle: isShell && shell.foreground === shell.group, programs: programs.map(({ name }) => name) };
}
