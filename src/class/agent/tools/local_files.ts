/** Files of this machine. */
import type { AgentCapability } from '../../../rules/agent_capabilities';
import type { LocalExecutionClass } from '../../../rules/agent_permissions';
import { localTool } from './local_tool';
import type { AgentTool } from './tool';

const PATH = { type: 'string', minLength: 1, maxLength: 32_767 };
const DIGEST = { type: 'string', pattern: '^[a-f0-9]{64}$' };
const integer = (minimum: number, maximum: number) => ({ type: 'integer', minimum, maximum });

interface FileTool extends Pick<AgentTool, 'paths'> {
  name: string;
  version: string;
  description: string;
  capability: AgentCapability;
  executionClass: LocalExecutionClass;
  properties: Record<string, object>;
  required: string[];
}

const fileTool = ({ properties, ...tool }: FileTool): AgentTool => {
  const { executionClass } = tool;
  return localTool({
    ...tool,
    properties: {
      cwd: { ...PATH, description: '可选工作目录；不是权限根或系统沙箱。' },
      ...properties,
    },
    approvalScopes: executionClass === 'bounded_mutation' ? ['once', 'call_signature'] : ['once'],
    parallelSafe: executionClass === 'read',
    timeoutMs: 35_000,
    refusal: { ok: false, error: 'LOCAL_AGENT_CONTEXT_MISMATCH' },
  });
};

const TOOLS: FileTool[] = [
  {
    name: 'native_file_list',
    paths: { path: 'look' },
    version: '1.0.0',
    description: '分页列举选定本机环境目录；path 必填，相对路径基于任务工作目录。链接只列元数据，不跟随。',
    capability: 'file.list',
    executionClass: 'read',
    properties: { path: PATH, offset: integer(0, 10_000), limit: integer(1, 500) },
    required: ['path'],
  },
  {
    name: 'native_file_stat',
    paths: { path: 'look' },
    version: '1.0.0',
    description:
      '读取选定本机环境文件或目录元数据和 version；普通非敏感文件至多 64 KiB 时附完整 sha256。修改/删除必须提供 expectedSha256，可选 expectedVersion；准备审批时固定实际身份及版本。',
    capability: 'file.stat',
    executionClass: 'read',
    properties: { path: PATH },
    required: ['path'],
  },
  {
    name: 'native_file_read',
    paths: { path: 'read' },
    version: '1.0.0',
    description:
      '有界读取选定本机环境 UTF-8 普通文件，返回实际路径、version、nextOffset 和 eof；正文仅作为非持久模型观察，敏感路径拒绝。',
    capability: 'file.read',
    executionClass: 'read',
    properties: { path: PATH, offset: integer(0, 2 ** 40), limit: integer(1, 65_536) },
    required: ['path'],
  },
  {
    name: 'native_file_search',
    paths: { path: 'search' },
    version: '1.0.0',
    description:
      '在显式 path 目录内有界搜索名称或 UTF-8 正文的字面量；跳过链接、敏感路径、.git 和 node_modules，返回截断及部分失败。',
    capability: 'file.search',
    executionClass: 'read',
    properties: {
      path: PATH,
      query: { type: 'string', minLength: 1, maxLength: 256 },
      mode: { type: 'string', enum: ['name', 'content'] },
      limit: integer(1, 200),
      maxDepth: integer(1, 16),
    },
    required: ['path', 'query'],
  },
  {
    name: 'native_file_create',
    paths: { path: 'write' },
    version: '1.0.0',
    description:
      '在已存在父目录中原子创建空文件，不接受正文；目标必须不存在，竞争创建时拒绝覆盖。非空文件须先创建，再 stat 取得 sha256，最后单独批准 local_file_write_atomic 写入正文。撤销创建需另行批准回收站删除。',
    capability: 'file.write.atomic',
    executionClass: 'bounded_mutation',
    properties: { path: PATH },
    required: ['path'],
  },
  {
    name: 'local_file_write_atomic',
    paths: { path: 'write' },
    version: '3.0.0',
    description:
      '原子修改至多 64 KiB 已有 UTF-8 普通文件；必须提交最近 stat 的 expectedSha256，可选 expectedVersion。准备审批时固定实际版本，先创建同目录备份，再核验并提交；外部变化时拒绝覆盖。',
    capability: 'file.write.atomic',
    executionClass: 'bounded_mutation',
    properties: {
      path: PATH,
      expectedVersion: DIGEST,
      expectedSha256: DIGEST,
      content: {
        type: 'string',
        maxLength: 65_536,
        description: '严格 UTF-8 文本，编码后最多 64 KiB；不支持二进制或凭据正文。',
      },
    },
    required: ['path', 'expectedSha256', 'content'],
  },
  {
    name: 'local_file_delete',
    paths: { path: 'entry' },
    version: '3.0.0',
    description:
      '仅将至多 64 KiB 已核验普通单硬链接文件移入回收站；expectedSha256 必填，expectedVersion 可选，准备审批时固定实际版本。不支持目录、递归或永久删除，回收站失败绝不降级。',
    capability: 'file.delete',
    executionClass: 'high_impact',
    properties: {
      path: PATH,
      expectedVersion: DIGEST,
      expectedSha256: DIGEST,
      mode: { type: 'string', enum: ['trash'] },
    },
    required: ['path', 'expectedSha256', 'mode'],
  },
  {
    name: 'local_file_rollback',
    paths: { path: 'write' },
    version: '3.0.0',
    description:
      '回滚新原生文件原子修改的备份；当前环境、授权代次、目标及备份精确身份和摘要均需匹配。旧工作区变更、创建、删除与未知结果不可认领。',
    capability: 'file.write.atomic',
    executionClass: 'bounded_mutation',
    properties: { changeId: { type: 'string', pattern: '^[a-f0-9]{48}$' } },
    required: ['changeId'],
  },
];

export const localNativeFileTools = TOOLS.map(fileTool);
