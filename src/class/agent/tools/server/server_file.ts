/** How scripts open a file of a server, and what they print of it. */
import { shellWord } from '../../../server/shell_word';
import { filtered, giveUp, requireCommands } from './server_script';

/** What this login may not reach must not seem to be missing. */
export const aboutPath = (path: string) => `export LC_ALL=C
path=${shellWord(path)}
case $(stat "$path" 2>&1 >/dev/null) in
*'Permission denied') ${giveUp(77, '没有权限访问该路径')} ;;
esac`;

/**
 * Opens the file, of which is known that it is a regular one, as what the rest of the script reads. It is the one of
 * exactly this path, which leads through no link: only that was approved.
 */
export const OPEN_FILE = `canonical=$(realpath "$path") || exit
[ "$canonical" = "$path" ] || ${giveUp(65, '路径不是远端规范路径')}
exec <"$path" || exit
opened=$(stat -L -c %d:%i /proc/self/fd/0) || exit
current=$(stat -c %d:%i "$path") || exit
[ "$opened" = "$current" ] || ${giveUp(65, '读取期间路径发生变化')}`;

export const openRegularFile = (path: string) => `${aboutPath(path)}
[ -f "$path" ] && [ ! -L "$path" ] || ${giveUp(65, '只能读取非符号链接普通文件')}
${OPEN_FILE}`;

/**
 * A function that gives the SHA-256 of what it reads. Of a file with a backslash in its name, the command would print
 * something else.
 */
export const DIGEST = `digest() {
sum=$(if command -v sha256sum >/dev/null; then sha256sum; else shasum -a 256; fi) || return
printf %s "\${sum%% *}"
}`;

/** Prints what a command says as one line of Base64, so that nothing of it is lost on its way. */
export const printed = (name: string, command: string, filter?: string) => `${requireCommands('base64', 'tr')}
printf ${name}=
${filtered(command, `${filter ? `${filter} | ` : ''}base64 | tr -d '\\n'`)}
echo`;

/** The bytes; undefined for anything but Base64 as it should be. */
export function fromBase64(text: string): Buffer | undefined {
  const bytes = Buffer.from(text, 'base64');
  return bytes.toString('base64') === text ? bytes : undefined;
}
