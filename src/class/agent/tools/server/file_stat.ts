/*
 * Describes one path on a server by a single shell script and turns the printed `name=value` lines
 * into a checked result. `execute` validates the path, has the script built and run, and hands its
 * output to `parseStatOutput`. The script reads the size as whatever follows the last `=` of the
 * figures, so `size` must stay last in the `stat` format. A digest is computed for regular files
 * of up to 8 MiB; otherwise `hash_status` says why there is none.
 */
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { schemaOf } from '../schema';
import { validateFilePath } from './arguments';
import { aboutPath, DIGEST } from './server_file';
import { fieldsOf, giveUp } from './server_script';
import { answerOf, executeAgentCommand, serverTool } from './server_tool';

/** For larger files there is `file_checksum`, which may take its time. */
const SSH_FILE_STAT_MAX_HASH_BYTES = 8 * 1024 * 1024;

export const fileStatTool = serverTool({
  definition: {
    name: 'file_stat',
    description:
      '获取远程 Linux 的文件元数据。不会跟随符号链接，但给出其指向；仅对尺寸受控的普通文件计算 SHA-256。',
    parameters: schemaOf({ path: { type: 'string', description: '文件或目录的绝对路径' } }, ['path']),
  },
  paths: { path: 'look' },
  version: '1.1.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 20_000,
  capability: 'file.stat',
  async execute(context, args) {
    const path = validateFilePath(args.path);
    const execution = await executeAgentCommand(context, buildFileStatCommand(path), { timeoutMs: 15_000 });
    return answerOf(execution, (stdout) => ({ path, ...parseStatOutput(stdout) }));
  },
});

/** One `stat` gives all figures, so that they are of the same moment. */
export const buildFileStatCommand = (path: string) => `${aboutPath(path)}
[ -e "$path" ] || [ -L "$path" ] || ${giveUp(66, 'AGENT_FILE_MISSING')}
stats=$(stat -c 'type=%F
mode=%a
permissions=%A
owner=%U
owner_id=%u
group=%G
group_id=%g
mtime_epoch=%Y
mtime=%y
size=%s' "$path") || exit
${DIGEST}
sha256=
case $stats in
type=regular*)
if [ "\${stats##*=}" -gt ${SSH_FILE_STAT_MAX_HASH_BYTES} ]; then hash_status=skipped_too_large
elif [ -L "$path" ] || [ ! -f "$path" ]; then hash_status=skipped_changed
elif { sha256=$(digest <"$path"); } 2>/dev/null; then hash_status=computed
else hash_status=unavailable; fi ;;
*) hash_status=skipped_non_regular ;;
esac
printf '%s\\nhash_status=%s\\nsha256=%s\\nlink=%s\\n' "$stats" "$hash_status" "$sha256" "$(readlink "$path" | tr '\\n' ' ')"`;

/**
 * Throws a `Refusal` as soon as a needed field is missing or has the wrong form, so a caller gets
 * a whole description or none.
 */
export function parseStatOutput(stdout: string) {
  const fields = fieldsOf(stdout);
  const { type, mode, permissions, sha256 } = fields;
  if (!type || !mode || !permissions) throw new Refusal(say('AGENT_STAT_UNREADABLE'));
  const figure = (name: string, min = 0) => {
    // A missing or empty field becomes NaN and is refused. `Number('')` would be 0 and pass for a
    // real size or id.
    const value = Number(fields[name] || Number.NaN);
    if (!Number.isSafeInteger(value) || value < min) throw new Refusal(say('AGENT_STAT_OUT_OF_RANGE'));
    return value;
  };
  const sizeBytes = figure('size');
  // Times before 1970 are negative, so the usual lower bound of 0 doesn't hold here.
  const mtimeEpochSeconds = figure('mtime_epoch', Number.MIN_SAFE_INTEGER);
  const owner = { name: fields.owner, id: figure('owner_id') };
  const group = { name: fields.group, id: figure('group_id') };
  // Mode 0 comes as `0` and a folder with the sticky bit as `1777`, so one to four digits are
  // accepted.
  if (!/^[0-7]{1,4}$/.test(mode) || !/^[-bcdlps][-rwxSsTt]{9}$/.test(permissions))
    throw new Refusal(say('AGENT_STAT_RIGHTS'));
  // An empty digest is no error: the script leaves it empty unless it has computed one, and the
  // result then has null.
  if (sha256 && !/^[0-9a-f]{64}$/.test(sha256)) throw new Refusal(say('AGENT_STAT_DIGEST'));
  // `stat` calls an empty file `regular empty file`, so the first sign of the permissions decides
  // whether a file is regular, not the text of `type`.
  return {
    type,
    isRegularFile: permissions.startsWith('-'),
    isSymbolicLink: type === 'symbolic link',
    ...(fields.link && { link: fields.link.trimEnd() }),
    // `stat` leaves out zeros at the beginning.
    permissions: { octal: mode.padStart(3, '0'), symbolic: permissions },
    owner,
    group,
    sizeBytes,
    mtime: fields.mtime,
    mtimeEpochSeconds,
    hashStatus: fields.hash_status,
    sha256: sha256 || null,
  };
}
