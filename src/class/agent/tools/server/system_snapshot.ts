import { schemaOf } from '../schema';
import { filtered, listening } from './server_script';
import { executeAgentCommand, outputResult, serverTool } from './server_tool';

/**
 * The figures come first, so that they are there even if the rest is cut. Memory is printed by %.0f, as the
 * %d of some versions of awk ends at 2 GB.
 */
const SYSTEM_SNAPSHOT_COMMAND = `${String.raw`export LC_ALL=C
printf '## metrics\n'
printf 'hostname=%s\n' "$(hostname 2>/dev/null || true)"
printf 'cpu_count=%s\n' "$(getconf _NPROCESSORS_ONLN 2>/dev/null || nproc 2>/dev/null || true)"
awk '{printf "uptime_seconds=%d\n", $1}' /proc/uptime 2>/dev/null || true
awk '{printf "load_1m=%s\nload_5m=%s\nload_15m=%s\n", $1, $2, $3}' /proc/loadavg 2>/dev/null || true
awk '/^(MemTotal|MemAvailable|SwapTotal|SwapFree):/ {printf "%s_bytes=%.0f\n", tolower(substr($1,1,length($1)-1)), $2 * 1024}' /proc/meminfo 2>/dev/null || true
printf '\n## uname\n' && uname -a
printf '\n## uptime\n' && uptime
printf '\n## disk\n' && df -P
printf '\n## memory\n' && (free -m 2>/dev/null || vmstat -s 2>/dev/null || true)
printf '\n## listeners\n'`}
${listening('ss -lntup 2>/dev/null || netstat -lntup 2>/dev/null || true')}
printf '\\n## top_processes\\n'
${filtered('ps -eo pid,ppid,user,stat,%cpu,%mem,comm --sort=-%cpu', 'head -n 16')}`;

export const systemSnapshotTool = serverTool({
  definition: {
    name: 'ssh_system_snapshot',
    description:
      '通过 SSH 获取 Linux 主机的系统、负载、磁盘、内存、监听端口和高 CPU 进程快照。命令固定且只读。',
    parameters: schemaOf({}),
  },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 35_000,
  capability: 'system.snapshot',
  async execute(context) {
    const execution = await executeAgentCommand(context, SYSTEM_SNAPSHOT_COMMAND);
    return outputResult(execution, { metrics: parseSystemSnapshotMetrics(execution.stdout), execution });
  },
});

/** Reads the figures at the beginning of a snapshot. Values that read as numbers become numbers. */
export function parseSystemSnapshotMetrics(stdout: string): Record<string, string | number> {
  const [figures = ''] = stdout.split('## uname', 1);
  return Object.fromEntries(
    [...figures.matchAll(/^([a-z0-9_]+)=(.*)$/gm)].map(([, name, value = '']) => {
      const number = value === '' ? Number.NaN : Number(value);
      return [name, Number.isFinite(number) ? number : value];
    }),
  );
}
