/** How scripts open a file of a server, and what they print of it. */
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { shellWord } from '../../../server/shell_word';
import { COPY } from '../../../sftp/take_place';
import { filtered, giveUp, requireCommands } from './server_script';

/** What this login may not reach must not seem to be missing. */
export const aboutPath = (path: string) => `export LC_ALL=C
path=${shellWord(path)}
case $(stat "$path" 2>&1 >/dev/null) in
*'Permission denied') ${giveUp(77, 'AGENT_NO_ACCESS')} ;;
esac`;

/** Else an empty answer would look like a folder in which nothing was found. */
export const REQUIRE_READABLE = `[ -r "$path" ] && [ -x "$path" ] || ${giveUp(77, 'AGENT_NO_ACCESS')}`;

/**
 * Goes on only with a path that leads through no link, and else names the one that it leads to: what was judged and
 * approved is its text.
 */
const REQUIRE_REAL = `[ "$real" = "$path" ] || { printf 'AGENT_LINK_IN_PATH: %s\\n' "$real" >&2; exit 65; }`;

/** For a file or a folder. What isn't there yet lies in a folder that is. */
export const REAL_PATH = `if [ -e "$path" ] || [ -L "$path" ]; then real=$(realpath "$path") || exit
else real=$(realpath "\${path%/*}/") || exit; real=\${real%/}/\${path##*/}; fi
${REQUIRE_REAL}`;

/** Has the rest of the script work in a folder. */
export const enterFolder = (path: string) => `path=${shellWord(path)}
cd -- "$path" && real=$(pwd -P) || exit
${REQUIRE_REAL}`;

/** The same for what has to lie in a folder that is there: a copy, say. */
export const IN_FOLDER = `[ -d "\${path%/*}/" ] || ${giveUp(66, 'AGENT_UPPER_FOLDER_MISSING')}
${REAL_PATH}`;

/** Opens a regular file as what the rest of the script reads. It is the one of exactly this path. */
export const openRegularFile = (path: string) => `${aboutPath(path)}
[ -e "$path" ] || ${giveUp(66, 'AGENT_FILE_MISSING')}
[ -f "$path" ] || ${giveUp(65, 'AGENT_ONLY_PLAIN_FILES')}
${REAL_PATH}
exec <"$path" || exit
opened=$(stat -L -c %d:%i /proc/self/fd/0) || exit
current=$(stat -c %d:%i "$path") || exit
[ "$opened" = "$current" ] || ${giveUp(65, 'AGENT_PATH_CHANGED')}`;

/**
 * A function that gives the SHA-256 of what it reads. Of a file with a backslash in its name, the command would print
 * something else.
 */
export const DIGEST = `digest() {
sum=$(if command -v sha256sum >/dev/null; then sha256sum; else shasum -a 256; fi) || return
printf %s "\${sum%% *}"
}`;

/** The new file `$temp` belongs to whom `$path` does, who may do with it what they could. `cp` brings access lists along. */
const TAKE_RIGHTS = `cp --attributes-only --preserve=mode "$path" "$temp" 2>/dev/null
chown "$(stat -c %u:%g "$path")" "$temp" && chmod "$(stat -c %a "$path")" "$temp" || exit 1
rights() { ls -ldn "$1" | { read -r mode links owner group rest; echo "$mode $owner $group"; }; }
[ "$(rights "$temp")" = "$(rights "$path")" ] || ${giveUp(1, 'AGENT_RIGHTS_LOST')}
if selinuxenabled 2>/dev/null; then chcon --reference="$path" "$temp" || exit 1; fi`;

/**
 * A function that has the file `$path` hold what the file $1 does, which is called $2 meanwhile and then gone. It stays the
 * same one, with all its names and rights; only one that nobody may write into gives its name away. Gives 1 when the old
 * text stands, and 2 when only a part of the new one does: asked once more, it brings that to its end.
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

/** Prints what a command says as one line of Base64, so that nothing of it is lost on its way. */
export const printed = (name: string, command: string, filter?: string) => `${requireCommands('base64', 'tr')}
printf ${name}=
${filtered(command, `${filter ? `${filter} | ` : ''}base64 | tr -d '\\n'`)}
echo`;

/** What `printed` gives. */
export function payloadOf(stdout: string, label: string): Buffer {
  const [, name, text = ''] = /^(\w+)=([A-Za-z0-9+/=]*)\n?$/.exec(stdout) ?? [];
  const bytes = name === label ? fromBase64(text) : undefined;
  if (!bytes) throw new Refusal(say('AGENT_TEXT_UNREADABLE'));
  return bytes;
}

/** The bytes; undefined for anything but Base64 as it should be. */
export function fromBase64(text: string): Buffer | undefined {
  const bytes = Buffer.from(text, 'base64');
  return bytes.toString('base64') === text ? bytes : undefined;
}
