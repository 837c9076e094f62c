/** The processes of a server. */
import { boundedCount } from '../../records/bounded_count';
import { schemaOf } from '../schema';
import { integerWithin } from './arguments';
import { filtered, giveUp } from './server_script';
import { commandResult, executeAgentCommand, outputResult, serverTool } from './server_tool';

const MAX_PROCESSES = 50;
const DEFAULT_PROCESSES = 20;
export const MAX_PID = 4_194_304;

export const processListTool = serverTool({
  definition: {
    name: 'ssh_process_list',
    description: '按 CPU 或内存占用获取 Linux 进程列表。命令模板固定且只读。',
    parameters: schemaOf({
      sort: { type: 'string', enum: ['cpu', 'memory'], description: '排序指标，默认 cpu' },
      limit: {
        type: 'integer',
        minimum: 1,
        maximum: MAX_PROCESSES,
        description: '进程数量，默认 20',
      },
    }),
  },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 15_000,
  capability: 'process.list',
  async execute(context, args) {
    const { command, sortBy, limit } = buildProcessListCommand(args.sort, args.limit);
    const execution = await executeAgentCommand(context, command, {
      timeoutMs: 10_000,
      maxOutputChars: 65_536,
    });
    return outputResult(execution, { ...execution, sort: sortBy, limit });
  },
});

export function buildProcessListCommand(sort?: unknown, maxProcesses?: unknown) {
  const sortBy = sort === 'memory' ? 'memory' : 'cpu';
  const limit = boundedCount(maxProcesses, DEFAULT_PROCESSES, MAX_PROCESSES);
  const field = sortBy === 'memory' ? '%mem' : '%cpu';
  const list = `ps -eo pid,ppid,user,stat,%cpu,%mem,etime,comm --sort=-${field}`;
  // The names of the columns stand in the first line.
  return { command: `export LC_ALL=C\n${filtered(list, `head -n ${limit + 1}`)}`, sortBy, limit };
}

export const processInspectTool = serverTool({
  definition: {
    name: 'ssh_process_inspect',
    description: '按 PID 获取 Linux 进程的状态、资源、身份和可执行文件；不会读取环境变量或完整命令行。',
    parameters: schemaOf({ pid: { type: 'integer', minimum: 1, maximum: MAX_PID } }, ['pid']),
  },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 15_000,
  capability: 'process.inspect',
  async execute(context, args) {
    const { command, pid } = buildProcessInspectCommand(args.pid);
    const limits = { timeoutMs: 10_000, maxOutputChars: 32_768 };
    return commandResult(await executeAgentCommand(context, command, limits), { pid });
  },
});

export function buildProcessInspectCommand(asked: unknown) {
  const pid = integerWithin(asked, Number.NaN, 1, MAX_PID, 'pid');
  // It may end at any moment.
  const command = `export LC_ALL=C
pid=${pid}
exists() { [ -d "/proc/$pid" ] || ${giveUp(66, '进程不存在')}; }
exists
printf '## process\\n'
ps -p "$pid" -o pid=,ppid=,user=,group=,stat=,%cpu=,%mem=,etime=,nice=,comm= || { code=$?; exists; exit $code; }
printf '\\n## status\\n'
grep -E '^(Name|State|Tgid|Pid|PPid|Uid|Gid|Threads|VmPeak|VmSize|VmRSS|VmSwap|FDSize):' "/proc/$pid/status" 2>/dev/null
printf '\\n## executable\\n'
readlink -- "/proc/$pid/exe" 2>/dev/null || true`;
  return { pid, command };
}
