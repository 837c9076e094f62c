/** Tools that list the processes of a server or show one of them. */
import { boundedCount } from '../../records/bounded_count';
import { schemaOf } from '../schema';
import { integerWithin } from './arguments';
import { giveUp } from './server_script';
import { commandResult, executeAgentCommand, outputResult, serverTool } from './server_tool';

const MAX_PROCESSES = 50;
const DEFAULT_PROCESSES = 20;
/**
 * Upper limit for the inspect and signal tools, both in their schemas and in the checks made
 * before a script is built.
 */
export const MAX_PID = 4_194_304;

/**
 * Measuring takes a full second of `sleep`, which has to fit into the 10 seconds allowed for the
 * command, and those into the 15 of the tool.
 */
export const processListTool = serverTool({
  definition: {
    name: 'ssh_process_list',
    description: '列出此刻占用 CPU（一秒内实测）或内存最多的进程，及其所属的 systemd 单元',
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
    // Reports the sort order and limit that were really used, which can differ from those asked
    // for: a limit of 999 comes back as 50.
    return outputResult(execution, { ...execution, sort: sortBy, limit });
  },
});

/**
 * Doesn't refuse odd arguments but replaces them: any sort other than `memory` means `cpu`, and
 * the limit is brought between 1 and 50, or is 20 if it isn't a number. So only values chosen here
 * get into the script.
 */
export function buildProcessListCommand(sort?: unknown, maxProcesses?: unknown) {
  const sortBy = sort === 'memory' ? 'memory' : 'cpu';
  const limit = boundedCount(maxProcesses, DEFAULT_PROCESSES, MAX_PROCESSES);
  // Counted from 1, as `sort -k` does, in the rows that `shares` prints: PID, PPID, user, state,
  // CPU, memory. A change to that order has to be made here and in the header as well.
  const column = sortBy === 'memory' ? 6 : 5;
  // The header is printed before the pipeline, so sorting can't move it. `head` comes before the
  // loop, so units are looked up just for the rows that stay. The last service or scope in the
  // path counts: `/system.slice/ssh.service` gives `ssh.service`, and a process without one gets
  // `-`. CPU shares come from clock ticks: 50 ticks in the measured second, at 100 ticks per
  // second, are 50.0. Spaces in a program name become underscores, which keeps the name in one
  // column.
  const command = `${LOOK_TWICE}
printf 'PID PPID USER STAT %%CPU %%MEM ELAPSED COMMAND UNIT\\n'
shares | sort -rn -k${column},${column} | head -n ${limit} | while read -r pid row; do
unit=$(sed -n 's/.*\\/\\([^/]*\\.\\(service\\|scope\\)\\).*/\\1/p' "/proc/$pid/cgroup" 2>/dev/null | head -n 1)
printf '%s %s %s\\n' "$pid" "$row" "\${unit:--}"
done`;
  return { command, sortBy, limit };
}

/**
 * `ps` gives the share of CPU time over the whole life of a process, which says little about this moment. So
 * the CPU times are read twice, one second apart. The processes of this script have a session of their own
 * and are left out.
 */
const LOOK_TWICE = String.raw`export LC_ALL=C
cpu_times() { cat /proc/[0-9]*/stat 2>/dev/null | awk '{ pid = $1; sub(/^.*\) /, ""); print pid, $12 + $13, $4 }'; }
before=$(cpu_times)
sleep 1
after=$(cpu_times)
rows=$(ps -eo pid,ppid,user,stat,%mem,etime,comm) || exit
ticks=$(getconf CLK_TCK 2>/dev/null || echo 100)
shares() {
printf '%s\n-\n%s\n-\n%s\n' "$before" "$after" "$rows" | awk -v self=$$ -v ticks="$ticks" '
$1 == "-" { part++; next }
part == 0 { old[$1] = $2; next }
part == 1 { used[$1] = $2 - old[$1]; session[$1] = $3; next }
$1 == "PID" || session[$1] == session[self] { next }
{ name = $7; for (i = 8; i <= NF; i++) name = name "_" $i
printf "%s %s %s %s %.1f %s %s %s\n", $1, $2, $3, $4, 100 * used[$1] / ticks, $5, $6, name }'
}`;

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

/**
 * The sections are read one after another, so the process can vanish between them. If `ps` fails,
 * its exit code is saved and `exists` runs again: a vanished process ends with 66 and a clear
 * message, any other failure with the code of `ps`. The link to the executable often can't be read
 * for processes of other users, so the closing `|| true` keeps that from failing the whole call.
 */
export function buildProcessInspectCommand(asked: unknown) {
  // NaN as the fallback makes a missing PID fail the range check, as there is no sensible default
  // process.
  const pid = integerWithin(asked, Number.NaN, 1, MAX_PID, 'pid');
  // The process may end at any moment, so the script looks again after a failure.
  const command = `export LC_ALL=C
pid=${pid}
exists() { [ -d "/proc/$pid" ] || ${giveUp(66, 'AGENT_PROCESS_MISSING')}; }
exists
printf '## process\\n'
ps -p "$pid" -o pid=,ppid=,user=,group=,stat=,%cpu=,%mem=,etime=,nice=,comm= || { code=$?; exists; exit $code; }
printf '\\n## status\\n'
grep -E '^(Name|State|Tgid|Pid|PPid|Uid|Gid|Threads|VmPeak|VmSize|VmRSS|VmSwap|FDSize):' "/proc/$pid/status" 2>/dev/null
printf '\\n## executable\\n'
readlink -- "/proc/$pid/exe" 2>/dev/null || true`;
  return { pid, command };
}
