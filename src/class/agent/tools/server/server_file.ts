/** Parts of scripts that open, read or replace a file on a server. */
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { shellWord } from '../../../server/shell_word';
import { COPY } from '../../../sftp/take_place';
import { filtered, giveUp, requireCommands } from './server_script';

/** Sets `$path`. A file that this login may not reach is reported as such, and not as missing. */
export const aboutPath = (path: string) => `export LC_ALL=C
path=${shellWord(path)}
case $(stat "$path" 2>&1 >/dev/null) in
*'Permission denied') ${giveUp(77, 'AGENT_NO_ACCESS')} ;;
esac`;

/** Without this check, a folder that can't be read would look like one in which nothing was found. */
export const REQUIRE_READABLE = `[ -r "$path" ] && [ -x "$path" ] || ${giveUp(77, 'AGENT_NO_ACCESS')}`;

/**
 * Ends the script if the path leads through a link, and names the real path: only the text of the path was
 * judged and approved.
 */
const REQUIRE_REAL = `[ "$real" = "$path" ] || { printf 'AGENT_LINK_IN_PATH: %s\\n' "$real" >&2; exit 65; }`;

/**
 * Refuses a path that leads through a link. For a file that doesn't exist yet, the path of its folder counts.
 */
export const REAL_PATH = `if [ -e "$path" ] || [ -L "$path" ]; then real=$(realpath "$path") || exit
else real=$(realpath "\${path%/*}/") || exit; real=\${real%/}/\${path##*/}; fi
${REQUIRE_REAL}`;

/** Has the rest of the script work in a folder. */
export const enterFolder = (path: string) => `path=${shellWord(path)}
cd -- "$path" && real=$(pwd -P) || exit
${REQUIRE_REAL}`;

/** The same for a new file, such as a copy, whose folder must exist already. */
export const IN_FOLDER = `[ -d "\${path%/*}/" ] || ${giveUp(66, 'AGENT_UPPER_FOLDER_MISSING')}
${REAL_PATH}`;

/**
 * Opens a regular file as the input of the rest of the script, and makes sure that it is the one at exactly
 * this path.
 */
export const openRegularFile = (path: string) => `${aboutPath(path)}
[ -e "$path" ] || ${giveUp(66, 'AGENT_FILE_MISSING')}
[ -f "$path" ] || ${giveUp(65, 'AGENT_ONLY_PLAIN_FILES')}
${REAL_PATH}
exec <"$path" || exit
opened=$(stat -L -c %d:%i /proc/self/fd/0) || exit
current=$(stat -c %d:%i "$path") || exit
[ "$opened" = "$current" ] || ${giveUp(65, 'AGENT_PATH_CHANGED')}`;

/**
 * A function that prints the SHA-256 of its input. The command gets no file names: if one holds a backslash,
 * it would print something else.
 */
export const DIGEST = `digest() {
sum=$(if command -v sha256sum >/dev/null; then sha256sum; else shasum -a 256; fi) || return
printf %s "\${sum%% *}"
}`;

/** Gives the new file `$temp` the owner and the rights of `$path`. `cp` brings access lists along. */
const TAKE_RIGHTS = `cp --attributes-only --preserve=mode "$path" "$temp" 2>/dev/null
chown "$(stat -c %u:%g "$path")" "$temp" && chmod "$(stat -c %a "$path")" "$temp" || exit 1
rights() { ls -ldn "$1" | { read -r mode links owner group rest; echo "$mode $owner $group"; }; }
[ "$(rights "$temp")" = "$(rights "$path")" ] || ${giveUp(1, 'AGENT_RIGHTS_LOST')}
if selinuxenabled 2>/dev/null; then chcon --reference="$path" "$temp" || exit 1; fi`;

/**
 * A function that puts the text of the file $1 into `$path`. Meanwhile the text is called $2, and afterwards
 * it is gone. `$path` stays the same file, with all its names and rights; only one that can't be written to
 * is replaced by a new file. The function gives 1 if the old text still stands, and 2 if only a part of the
 * new one does: called again, it finishes the copy.
 */
export const TAKE_PLACE = `take_place() (
if [ -r "$path" ] && [ -w "$path" ]; then
[ -f "$2" ] && set -- "$2" "$2" || set -- "$1" "$2"
set -- "$1" "$2" "$path" $(($(wc -c <"$1")))
${COPY}
else
[ -f "$2" ] || mv -- "$1" "$2" || exit 1
temp=$2
${TAKE_RIGHTS}
mv -f -- "$temp" "$path" || exit 1
fi
)`;

/** Prints the output of a command as one line of Base64, so that nothing of it is lost on its way. */
export const printed = (name: string, command: string, filter?: string) => `${requireCommands('base64', 'tr')}
printf ${name}=
${filtered(command, `${filter ? `${filter} | ` : ''}base64 | tr -d '\\n'`)}
echo`;

/** Reads the bytes from a line that `printed` has made. */
export function payloadOf(stdout: string, label: string): Buffer {
  const [, name, text = ''] = /^(\w+)=([A-Za-z0-9+/=]*)\n?$/.exec(stdout) ?? [];
  const bytes = name === label ? fromBase64(text) : undefined;
  if (!bytes) throw new Refusal(say('AGENT_TEXT_UNREADABLE'));
  return bytes;
}

/** Undefined if the text isn't proper Base64. */
export function fromBase64(text: string): Buffer | undefined {
  const bytes = Buffer.from(text, 'base64');
  return bytes.toString('base64') === text ? bytes : undefined;
}
