/** Tools that show how full the disks of a server are, and what fills them. */
import { schemaOf } from '../schema';
import { integerWithin, validateFilePath } from './arguments';
import { aboutPath } from './server_file';
import { filtered, giveUp } from './server_script';
import { commandResult, executeAgentCommand, fixedQuestion, serverTool } from './server_tool';

/** `df` fails if this login may not look at one of the disks. The others are shown all the same. */
const SSH_DISK_USAGE_COMMAND = `export LC_ALL=C
bytes=$(df -PT -B1) || [ "$bytes" ] || exit
inodes=$(df -Pi) || [ "$inodes" ] || exit
printf '## bytes\\n%s\\n\\n## inodes\\n%s\\n' "$bytes" "$inodes"`;

export const diskUsageTool = fixedQuestion(
  'ssh_disk_usage',
  '获取 Linux 主机已挂载文件系统的容量和 inode 使用情况。命令固定且只读。',
  'storage.usage',
  SSH_DISK_USAGE_COMMAND,
);

const MAX_DEPTH = 3;
const MAX_FOLDERS = 100;

export const directoryUsageTool = serverTool({
  definition: {
    name: 'ssh_directory_usage',
    description: '统计规范绝对目录下的大目录占用，不跨越挂载点、不跟随符号链接，深度和结果数量有界。',
    parameters: schemaOf(
      {
        path: { type: 'string', description: '要分析的规范绝对目录' },
        maxDepth: { type: 'integer', minimum: 1, maximum: MAX_DEPTH, description: '统计深度，默认 1' },
        limit: {
          type: 'integer',
          minimum: 1,
          maximum: MAX_FOLDERS,
          description: '最多返回条目数，默认 30',
        },
      },
      ['path'],
    ),
  },
  paths: { path: 'look' },
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 35_000,
  capability: 'storage.usage',
  async execute(context, args) {
    const { command, ...asked } = buildDirectoryUsageCommand(args.path, args.maxDepth, args.limit);
    const limits = { timeoutMs: 30_000, maxOutputChars: 32_768 };
    const execution = await executeAgentCommand(context, command, limits);
    return commandResult(execution, asked, { partWillDo: true, lineLimit: { most: asked.limit } });
  },
});

export function buildDirectoryUsageCommand(folder: unknown, depth?: unknown, maxFolders?: unknown) {
  const path = validateFilePath(folder);
  const maxDepth = integerWithin(depth, 1, 1, MAX_DEPTH, 'maxDepth');
  const limit = integerWithin(maxFolders, 30, 1, MAX_FOLDERS, 'limit');
  // There may be thousands of errors about folders that this login can't enter, so they are dropped.
  const measure = `du -x -B1 --max-depth=${maxDepth} -- "$path" 2>/dev/null`;
  const command = `${aboutPath(path)}
[ -e "$path" ] || ${giveUp(66, 'AGENT_FOLDER_MISSING')}
[ -d "$path" ] && [ ! -L "$path" ] || ${giveUp(65, 'AGENT_ONLY_REAL_FOLDERS')}
canonical=$(realpath "$path") || exit
[ "$canonical" = "$path" ] || ${giveUp(65, 'AGENT_PATH_NOT_REAL')}
du -B1 --max-depth=0 /dev/null >/dev/null 2>&1 || ${giveUp(69, 'AGENT_DU_TOO_OLD')}
${filtered(measure, `sort -nr | head -n ${limit + 1}`)}`;
  return { path, maxDepth, limit, command };
}
