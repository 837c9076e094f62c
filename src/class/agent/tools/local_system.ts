/** Tools that tell the model about this machine: its system, programs, processes and ports. */
import type { AgentCapability } from '../../../rules/agent_capabilities';
import { localTool } from './local_tool';

/**
 * Optional in each tool here, since systemTool passes no required list.
 */
const CWD = {
  type: 'string',
  minLength: 1,
  maxLength: 32_768,
  description: '目标原生或 WSL 环境的工作目录；省略时使用当前 Run 冻结的初始目录。',
};
/**
 * Spread into the lists that come in pages. The offset ends at 10,000 and the limit at 100, so
 * entries past the first 10,100 can't be reached by paging; a filter has to narrow the list.
 */
const PAGE = {
  offset: { type: 'integer', minimum: 0, maximum: 10_000, default: 0 },
  limit: { type: 'integer', minimum: 1, maximum: 100, default: 50 },
};

/**
 * Gives the tools of this file the same class, time limit and refusal. They name no paths, and a
 * property called cwd would replace the shared one.
 */
const systemTool = (
  name: string,
  capability: AgentCapability,
  description: string,
  properties: Record<string, object> = {},
) =>
  localTool({
    ...{ name, description, capability, properties: { cwd: CWD, ...properties } },
    paths: {},
    version: '1.0.0',
    executionClass: 'read',
    timeoutMs: 15_000,
    refusal: { ok: false, error: 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE' },
  });

export const nativeSystemInfoTool = systemTool(
  'native_system_info',
  'system.snapshot',
  '一次性读取选定原生或 WSL 环境的平台、架构、内核版本、CPU 数量、内存和启动时长。不读取账号、环境变量或后台监控。',
);

/**
 * maxItems equals the number of names in the enum, so a further program needs both changed.
 */
export const nativeToolVersionsTool = systemTool(
  'native_tool_versions',
  'command.lookup',
  '查询选定本机环境可信 PATH 中 git、node、python 的版本。缺失或不可安全查询的工具逐项标记不可用；不接受任意可执行文件、脚本或参数。',
  {
    tools: {
      type: 'array',
      minItems: 1,
      maxItems: 3,
      uniqueItems: true,
      items: { type: 'string', enum: ['git', 'node', 'python'] },
    },
  },
);

/**
 * Each page is a new sample, so a process that starts or ends in between can shift entries: one
 * may appear twice or be missed.
 */
export const nativeProcessListTool = systemTool(
  'native_process_list',
  'process.list',
  '列出当前账号有权限查询的目标环境进程 PID、父 PID、程序基本名和驻留内存。按 PID 排序，支持名称子串/PID 过滤及分页；不读取完整命令行或环境。分页每次重新采样。',
  {
    ...PAGE,
    name: { type: 'string', minLength: 1, maxLength: 128 },
    pid: { type: 'integer', minimum: 0, maximum: 4_294_967_295 },
  },
);

/**
 * protocol defaults to all, and port 0 is outside the filter's range.
 */
export const nativePortListTool = systemTool(
  'native_port_list',
  'network.ports',
  '列出当前账号可见的原生 TCP 监听和 UDP 绑定端口，返回数字本地地址、端口及可用的 PID。支持协议、端口过滤与分页；结果仅代表当前权限可见范围，每次重新查询。',
  {
    ...PAGE,
    protocol: { type: 'string', enum: ['tcp', 'udp', 'all'], default: 'all' },
    port: { type: 'integer', minimum: 1, maximum: 65_535 },
  },
);
