/**
 * The scripts that put a new text into a file, and take it back again. The second one also repairs a write
 * that was cut off.
 */

import { posix } from 'node:path';
import { sha256 } from '../../../../common/digest';
import { Refusal } from '../../../../common/errors';
import { longestCopyMs } from '../../../../common/longest_copy';
import { say } from '../../../../common/say';
import type { TextEncoding } from '../../../../types/text_encoding';
import { shellWord } from '../../../server/shell_word';
import { OLD_TEXTS } from '../../../sftp/tidy_server';
import { encodeAtOnce } from '../../../storage/encoded_text';
import { validateFilePath } from './arguments';
import { CONFIG_CHECKS, VALIDATORS, WITH_ADMIN_COMMANDS } from './config_checks';
import { aboutPath, DIGEST, fromBase64, IN_FOLDER, REAL_PATH, TAKE_PLACE } from './server_file';
import { fieldsOf, giveUp, requireCommands, tellReasons } from './server_script';

export const SSH_FILE_WRITE_MAX_BYTES = 1024 * 1024;
/** With the longest path there is still room for the longer names of the temporary files beside it. */
const MAX_PATH_CHARS = 900;
const MAX_BACKUP_PATH_CHARS = 1024;

/** Older backups are deleted: nobody takes such a change back any more, and the text may hold secrets. */
const BACKUP_DAYS = 180;

/**
 * Makes the folder for backups, which nobody but the login can read, and prints its path. Beside their files,
 * web servers would send backups to everybody, and other programs would read them as settings.
 */
export const MAKE_BACKUP_FOLDER = `export LC_ALL=C
umask 077
mkdir -p "$HOME/${OLD_TEXTS}" && cd "$HOME/${OLD_TEXTS}" && chmod 700 . || exit
find . -type f -mtime +${BACKUP_DAYS} -exec rm -f {} + 2>/dev/null
pwd -P`;

export const secretRefusal = () => new Refusal(say('AGENT_MASK_IN_TEXT'));

export const validateCanonicalPath = (value: unknown, label?: string) =>
  validateFilePath(value, label, MAX_PATH_CHARS);

/**
 * Without `expectedSha256` the script makes a new file, and only if there is none. `encoding` is that of the
 * old text, which the new one keeps.
 */
export function buildAtomicFileWriteCommand(
  path: unknown,
  expectedSha256: unknown,
  content: unknown,
  validator: unknown,
  encoding?: TextEncoding,
) {
  const target = validateCanonicalPath(path);
  const original = expectedSha256 === undefined ? NO_FILE : requireSha256(expectedSha256, 'expectedSha256');
  const bytes = requireContent(content, encoding);
  const check = VALIDATORS.find((known) => known === (validator ?? 'none'));
  if (!check) throw new Refusal(say('AGENT_CHECK_UNKNOWN'));
  const applied = sha256(bytes);
  return {
    change: { path: target, expectedSha256: original, appliedSha256: applied, validator: check },
    commandFor: (backupPath: string) =>
      [
        aboutChange(target, backupPath, original, applied),
        `content=${bytes.toString('base64')}`,
        `named=${check}`,
        'trap leave_folder EXIT',
        ...(original === NO_FILE ? [MAKE_EMPTY] : []),
        WRITE_BESIDE,
        WRITE,
        CHECKED,
      ].join('\n'),
  };
}

function requireContent(content: unknown, encoding?: TextEncoding): Buffer {
  if (typeof content !== 'string' || !content.isWellFormed()) throw new Refusal(say('AGENT_WRITE_NO_TEXT'));
  if (content.includes('\0')) throw new Refusal(say('AGENT_WRITE_WITH_NUL'));
  const bytes = encodeAtOnce(content, encoding);
  if (bytes.length > SSH_FILE_WRITE_MAX_BYTES)
    throw new Refusal(say('AGENT_WRITE_TOO_LONG', { max: SSH_FILE_WRITE_MAX_BYTES }));
  return bytes;
}

export function requireSha256(value: unknown, name: string): string {
  if (typeof value !== 'string' || !/^[0-9a-f]{64}$/i.test(value))
    throw new Refusal(say('AGENT_NO_SHA256', { name }));
  return value.toLowerCase();
}

export function requireChangeId(id: unknown): string {
  if (typeof id !== 'string' || !/^[\w-]{1,64}$/.test(id)) throw new Refusal(say('AGENT_CHANGE_ID_INVALID'));
  return id;
}

/** Stands in place of the old text's digest if there was no file. */
export const NO_FILE = '';

/** Earlier versions kept the backup beside its file, under a name with this in it. */
const OLD_BACKUP = '.kvagent-backup-';

/**
 * The path of a temporary file beside the one that is changed. Programs that read all files of a folder skip
 * such names.
 */
function besides(path: string, backupPath: string, name: string): string {
  if (backupPath.startsWith(path + OLD_BACKUP))
    return path + backupPath.slice(path.length).replace('backup', name);
  return `${posix.dirname(path)}/.kvagent-${name}-${posix.basename(backupPath)}~`;
}

/**
 * The path of the text that is being copied into the file. A write that was cut off may have left it there.
 */
export const copyPathOf = (path: string, backupPath: string) => besides(path, backupPath, 'copy');

/**
 * The variables and functions that both scripts need. `$backup` holds the old text. `$temp` is the new text,
 * and `$copy` the one that is being copied into the file; both lie beside it only for a moment.
 */
function aboutChange(path: string, backupPath: string, original: string, applied: string): string {
  return `${aboutPath(path)}
${WITH_ADMIN_COMMANDS}
backup=${shellWord(backupPath)}
temp=${shellWord(besides(path, backupPath, 'temp'))}
copy=${shellWord(copyPathOf(path, backupPath))}
isNew=${original === NO_FILE ? 'yes' : ''}
original=${original || sha256('')}
applied=${applied}
isFile() { [ -f "$1" ] && [ ! -L "$1" ]; }
${DIGEST}
${TAKE_PLACE}
mask=$(umask)
umask 077
remove_new() { [ -z "$isNew" ] || [ "$(digest <"$path")" != "$original" ] || rm -f -- "$path"; }
leave_folder() { case $backup in */${OLD_TEXTS}/*) rmdir -- "\${backup%/*}" 2>/dev/null ;; esac; }
forget_old() { rm -f -- "$backup" && { leave_folder || true; }; }
restore() { cp -- "$backup" "$copy" && take_place "$copy" "$copy" && forget_old; }`;
}

const NEW_PLACE = `${IN_FOLDER}
[ ! -e "$path" ] || ${giveUp(73, 'AGENT_FILE_TAKEN')}`;

/** Fails if no new file can be made at this path. */
export const newFileScript = (path: string) => `${aboutPath(path)}\n${NEW_PLACE}`;

/**
 * A new file is made empty and then gets its text as any other does. Files with rules for sudo must be
 * read-only.
 */
const MAKE_EMPTY = `${NEW_PLACE}
(umask "$mask"; set -C; : >"$path") || exit
trap 'remove_new; leave_folder' EXIT
case $path in /etc/sudoers.d/*) chmod 440 "$path" ;; esac`;

/**
 * When the script ends too early, `leave` deletes what it has made, and takes back a text that nobody has
 * checked.
 */
const WRITE_BESIDE = `${REAL_PATH}
isFile "$path" || ${giveUp(65, 'AGENT_TARGET_NO_PLAIN_FILE')}
for name in "$backup" "$temp" "$copy"; do
[ ! -e "$name" ] && [ ! -L "$name" ] || ${giveUp(73, 'AGENT_BACKUP_PATH_TAKEN')}
done
${requireCommands('base64', 'tr')}
command -v sha256sum >/dev/null || command -v shasum >/dev/null || ${giveUp(69, 'AGENT_NO_SHA_TOOL')}
found=$(digest <"$path") || exit
[ "$found" = "$original" ] || ${giveUp(75, 'AGENT_DIGEST_DIFFERS')}
place() { stat -c %d:%i "$1"; }
put_back() {
[ "$written" = part ] || [ "$(digest <"$path")" = "$applied" ] || return 1
restore
}
leave() {
code=$?
trap - EXIT
trap '' INT TERM
[ -z "$written" ] || put_back || exit $code
rm -f -- "$temp" "$copy"
forget_old
remove_new
exit $code
}
${CONFIG_CHECKS}
checker=$(reader_of "$path")
refused=
if [ "$checker" ]; then check "$checker" >/dev/null || refused=before
else checker=$named; fi
written=
old=$(place "$path") || exit
trap leave EXIT
trap 'exit 130' INT TERM
# Another change may just have taken the last old text away.
mkdir -p -- "\${backup%/*}"
dd if="$path" of="$backup" conv=fsync status=none || ${giveUp(73, 'AGENT_NO_BACKUP')}
[ "$(digest <"$backup")" = "$original" ] || ${giveUp(74, 'AGENT_BACKUP_DIFFERS')}
printf %s "$content" | base64 -d | dd of="$temp" conv=fsync status=none || ${giveUp(74, 'AGENT_TEXT_UNWRITTEN')}
[ "$(digest <"$temp")" = "$applied" ] || ${giveUp(74, 'AGENT_TEMP_DIFFERS')}`;

const WRITE = `[ ! -L "$path" ] && [ "$(place "$path")" = "$old" ] || ${giveUp(75, 'AGENT_CHANGED_BEFORE_WRITE')}
[ "$(digest <"$path")" = "$original" ] || ${giveUp(75, 'AGENT_TEXT_CHANGED_BEFORE_WRITE')}
trap '' INT TERM
take_place "$temp" "$copy"
code=$?
[ $code != 2 ] || written=part
[ $code = 0 ] || exit $code
written=whole
trap 'exit 130' INT TERM`;

/**
 * If the program refused its settings even before the write, the new text stays: it may take several changes
 * to mend them.
 */
const CHECKED = `output=AGENT_WRITTEN_DIFFERS
code=74
if [ "$(digest <"$path")" = "$applied" ]; then
output=$(check "$checker")
code=$?
else refused=; fi
if [ $code = 0 ] || [ "$refused" ]; then status=applied; end=0
elif put_back; then remove_new; status=rolled_back; end=78
else status=rollback_failed; end=79; fi
trap - EXIT
printf 'status=%s\\noriginal_sha256=%s\\napplied_sha256=%s\\nvalidator=%s\\n' $status "$original" "$applied" "$checker"
printf 'validation_code=%s\\nvalidation_output_base64=%s\\n' $code "$(printf %s "$output" | base64 | tr -d '\\n')"
exit $end`;

export function parseAtomicWriteOutput(stdout: string) {
  const fields = fieldsOf(stdout);
  const status = (['applied', 'rolled_back', 'rollback_failed'] as const).find(
    (known) => known === fields.status,
  );
  if (!status) throw new Refusal(say('AGENT_WRITE_UNREADABLE'));
  const originalSha256 = requireSha256(fields.original_sha256, 'originalSha256');
  const appliedSha256 = requireSha256(fields.applied_sha256, 'appliedSha256');
  const validationCode = Number(fields.validation_code || Number.NaN);
  if (!Number.isInteger(validationCode) || validationCode < 0 || validationCode > 255)
    throw new Refusal(say('AGENT_CHECK_STATE_INVALID'));
  const output = fromBase64(fields.validation_output_base64 ?? '');
  if (!output) throw new Refusal(say('AGENT_CHECK_OUTPUT_INVALID'));
  const validator = fields.validator ?? 'none';
  const validationOutput = tellReasons(output.toString());
  return { status, originalSha256, appliedSha256, validator, validationCode, validationOutput };
}

/**
 * The longest time that it takes to copy a text into the file. If the file has changed later than that after
 * the copy began, it was somebody else.
 */
const LONGEST_COPY_SECONDS = Math.ceil(longestCopyMs(SSH_FILE_WRITE_MAX_BYTES) / 1000);

/**
 * Takes a change back if the file holds the new text, or a part of it after a write that was cut off. If the
 * file holds the old text already, only what was left over is deleted.
 */
export function buildAtomicFileRollbackCommand(
  path: unknown,
  backupPath: unknown,
  appliedSha256: unknown,
  originalSha256: unknown,
): string {
  const about = aboutChange(
    validateCanonicalPath(path),
    validateFilePath(backupPath, say('AGENT_BACKUP_PATH'), MAX_BACKUP_PATH_CHARS),
    originalSha256 === NO_FILE ? NO_FILE : requireSha256(originalSha256, 'originalSha256'),
    requireSha256(appliedSha256, 'appliedSha256'),
  );
  return `${about}
${REAL_PATH}
if [ "$isNew" ] && [ ! -e "$path" ]; then
rm -f -- "$temp" "$copy"
forget_old
printf 'status=rolled_back\\n'
exit
fi
isFile "$path" || ${giveUp(65, 'AGENT_ROLLBACK_UNSAFE')}
found=$(digest <"$path") || exit
trap '' INT TERM
if [ "$found" = "$original" ] && [ "$found" != "$applied" ]; then
rm -f -- "$temp" "$copy"
# A write that still runs can't go on any more, but may just have come to its end.
[ "$(digest <"$path")" = "$original" ] || ${giveUp(75, 'AGENT_ROLLBACK_CHANGED')}
isFile "$backup" && [ "$(digest <"$backup")" = "$original" ] && forget_old
else
isPart() { isFile "$copy" && [ $(($(stat -c %Y "$path") - $(stat -c %Y "$copy"))) -le ${LONGEST_COPY_SECONDS} ]; }
[ "$found" = "$applied" ] || isPart || ${giveUp(75, 'AGENT_ROLLBACK_CHANGED')}
# Only an attempt that was cut off has left the old text under that name.
if isFile "$copy" && [ "$(digest <"$copy")" = "$original" ]; then take_place "$copy" "$copy" || exit
else
isFile "$backup" || ${giveUp(65, 'AGENT_ROLLBACK_UNSAFE')}
kept=$(digest <"$backup") || exit
[ "$kept" = "$original" ] || ${giveUp(74, 'AGENT_BACKUP_DIFFERS')}
restore || exit
fi
[ "$(digest <"$path")" = "$original" ] || ${giveUp(79, 'AGENT_ROLLBACK_DIFFERS')}
rm -f -- "$temp"
forget_old
fi
remove_new
printf 'status=rolled_back\\nrestored_sha256=%s\\n' "$original"`;
}
