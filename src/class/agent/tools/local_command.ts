/** Tools that tell where a run works on this machine, and run commands there that no other tool covers. */
import { localTool } from './local_tool';

/**
 * Takes no arguments and names no paths, so the schema leaves the model nothing to choose. The
 * refusal is a fixed result, not a thrown error.
 */
export const nativeResourceContextTool = localTool({
  name: 'native_resource_context',
  description:
    '读取当前本机任务实际执行环境、Shell、工作目录及冻结权限。目录不是授权根；不读取人工终端后续状态。',
  properties: {},
  paths: {},
  version: '1.0.0',
  executionClass: 'read',
  capability: 'resource.context',
  timeoutMs: 5000,
  refusal: { ok: false, error: 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE' },
});

/**
 * Stands both as error and as data.code in the refusals of the two command tools, so the two
 * places can't drift apart.
 */
const DENIED = 'LOCAL_AGENT_PERMISSION_DENIED';

/**
 * Approval has the single scope once, so a yes doesn't carry over to the next command. The model
 * must also fill in missingCapability, which makes it say why the dedicated tools don't do. If the
 * maximum of the timeoutMs argument is raised, the tool's own timeoutMs below has to grow with it.
 */
export const nativeCommandExecTool = localTool({
  name: 'local_command_exec',
  description: [
    '仅在专用工具无法完成时，在选定本机环境独立执行非交互前台命令；',
    'missingCapability说明专用工具缺少的能力，cwd为启动目录。',
    '以当前系统账户运行，可访问目录外文件和网络，cwd不是沙箱。',
    '不继承人工终端Profile、别名或激活环境，不支持stdin交互、后台服务或提权；',
    '超过timeoutMs命令不会被终止（WSL中会），结果给出编号，用local_command_wait继续等待；不会自行结束的命令请自行限时；任务结束时命令随之终止；',
    '命令结束时，它留在后台的进程（包括nohup和&）会被终止，并在endedInBackground中列出；',
    '需要持续运行的程序请交给系统启动：Linux用systemd-run --user，macOS用launchctl，Windows用计划任务。',
    '停止会清理本次受管进程，但不撤回已发生的副作用。',
  ].join(''),
  properties: {
    command: { type: 'string', minLength: 1, maxLength: 8192 },
    cwd: {
      type: 'string',
      minLength: 1,
      maxLength: 32_768,
      description: '绝对路径、~ 或 ~/ 开头的路径，或相对初始目录的路径（"." 为初始目录）',
    },
    missingCapability: { type: 'string', minLength: 1, maxLength: 500 },
    timeoutMs: { type: 'integer', minimum: 1000, maximum: 120_000, default: 30_000 },
    maxOutputChars: {
      ...{ type: 'integer', minimum: 1024, maximum: 262_144, default: 65_536 },
      description: 'stdout/stderr 各自的字符上限；更长的输出保留首尾，命令照常运行',
    },
  },
  required: ['command', 'cwd', 'missingCapability'],
  // The folder doesn't tell which files the command will touch.
  paths: {},
  version: '3.0.0',
  executionClass: 'arbitrary_command',
  approvalScopes: ['once'],
  capability: 'command.exec',
  // The longest time that a command may ask for, and 12 seconds for ending it.
  timeoutMs: 132_000,
  refusal: { ok: false, error: DENIED, data: { status: 'failed', code: DENIED } },
});

/**
 * Takes the number that local_command_exec gave and starts nothing itself, hence the class read,
 * though it shares the capability command.exec. Its own limit follows the same sum as there: the
 * longest wait of 600,000 ms plus 12,000 ms makes 612,000, so a full wait can still return its
 * result.
 */
export const nativeCommandWaitTool = localTool({
  name: 'local_command_wait',
  description: '等待本机仍在运行的命令，返回新的输出；命令结束时返回退出码。等待到时不会终止命令。',
  properties: {
    running: { type: 'integer', minimum: 1, description: 'local_command_exec 给出的编号' },
    timeoutMs: { type: 'integer', minimum: 1000, maximum: 600_000, default: 120_000 },
  },
  required: ['running'],
  paths: {},
  version: '1.0.0',
  executionClass: 'read',
  capability: 'command.exec',
  timeoutMs: 612_000,
  refusal: { ok: false, error: DENIED, data: { status: 'failed', code: DENIED } },
});
