/** Tools for the files of this machine. */
import { MAX_CHANGED_BYTES } from '../../../local/changed_file_limit';
import type { AgentCapability } from '../../../rules/agent_capabilities';
import type { LocalExecutionClass } from '../../../rules/agent_permissions';
import { READ_IN } from '../resources/file_input';
import { localTool } from './local_tool';
import { PATCH_OPERATIONS } from './server/file_patch';
import type { AgentTool } from './tool';

/**
 * The bare limits of a path, without a description. FILE and the cwd of fileTool each add their
 * own words to it.
 */
const PATH = { type: 'string', minLength: 1, maxLength: 32_767 };
const FILE = { ...PATH, description: '绝对路径、~/ 开头的路径，或相对初始目录的路径' };
/**
 * Only lowercase hex matches, so a digest written in capitals is refused by the schema. The
 * pattern is anchored at both ends and takes exactly 64 characters.
 */
const DIGEST = { type: 'string', pattern: '^[a-f0-9]{64}$' };
const SHA256 = { ...DIGEST, description: '文件当前的 sha256（读取或查看时给出）' };
/**
 * Both bounds are included: integer(1, 500) takes 1 and 500, but not 0 or 501.
 */
const integer = (minimum: number, maximum: number) => ({ type: 'integer', minimum, maximum });

/**
 * What differs from one file tool to the next. Approval scopes, parallel use, time limit and
 * refusal are missing here on purpose of type: fileTool sets them, so an entry of TOOLS can't give
 * its own.
 */
interface FileTool extends Pick<AgentTool, 'paths' | 'pathBehind'> {
  name: string;
  version: string;
  description: string;
  capability: AgentCapability;
  executionClass: LocalExecutionClass;
  properties: Record<string, object>;
  required: string[];
}

/**
 * Turns an entry of the table into a tool. The approval scopes and parallel use follow from
 * executionClass alone, so choosing the class of a new entry also chooses how it is approved.
 */
const fileTool = ({ properties, ...tool }: FileTool): AgentTool => {
  const { executionClass } = tool;
  // For example, native_file_create is a bounded_mutation and gets both scopes, while
  // local_file_delete is high_impact and must be approved each time. Neither is parallelSafe, as
  // that is kept for the class read. cwd is added to every tool, and an entry with a cwd of its
  // own would replace it.
  return localTool({
    ...tool,
    properties: {
      cwd: { ...PATH, description: 'path 的起点；省略时为任务的初始目录' },
      ...properties,
    },
    approvalScopes: executionClass === 'bounded_mutation' ? ['once', 'call_signature'] : ['once'],
    parallelSafe: executionClass === 'read',
    timeoutMs: 35_000,
    refusal: { ok: false, error: 'LOCAL_AGENT_CONTEXT_MISMATCH' },
  });
};

/**
 * The value under paths says what a call does with the path: look, read, search, write or entry.
 * It has to fit the tool, as reading a folder's list and reading a file's text are told apart
 * there. Rules that tie arguments together, such as content needing expectedSha256 in
 * local_file_write_atomic, stand in the description and not in required.
 */
const TOOLS: FileTool[] = [
  {
    name: 'native_file_list',
    paths: { path: 'look' },
    version: '1.0.0',
    description: '分页列出本机目录的内容',
    capability: 'file.list',
    executionClass: 'read',
    properties: { path: FILE, offset: integer(0, 10_000), limit: integer(1, 500) },
    required: ['path'],
  },
  {
    name: 'native_file_stat',
    paths: { path: 'look' },
    version: '1.0.0',
    description: '查看本机文件或目录的大小、类型和修改时间；文件不超过 1 MiB 时附 sha256',
    capability: 'file.stat',
    executionClass: 'read',
    properties: { path: FILE },
    required: ['path'],
  },
  {
    name: 'native_file_read',
    paths: { path: 'read' },
    version: '1.0.0',
    description:
      '读取本机文本文件，用 offset=nextOffset 继续读取；一次读完时附 sha256。可能含密码或密钥的文件不可读取',
    capability: 'file.read',
    executionClass: 'read',
    properties: { path: FILE, offset: integer(0, 2 ** 40), limit: integer(1, 65_536), encoding: READ_IN },
    required: ['path'],
  },
  {
    name: 'native_file_search',
    paths: { path: 'search' },
    version: '1.0.0',
    description:
      '在一个本机文件，或目录及其子目录中搜索固定字符串（区分大小写）：默认搜索文本文件的内容，mode=name 时搜索文件名。跳过 .git、node_modules 和可能含密码的文件；notSearched 列出其他未搜索的位置，例如链接指向的',
    capability: 'file.search',
    executionClass: 'read',
    properties: {
      path: FILE,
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
    description: '在本机已有的目录中新建文件，可同时写入内容；同名文件已存在时拒绝',
    capability: 'file.write.atomic',
    executionClass: 'bounded_mutation',
    properties: {
      path: FILE,
      content: { type: 'string', maxLength: MAX_CHANGED_BYTES, description: 'UTF-8 文本；省略时为空文件' },
    },
    required: ['path'],
  },
  {
    name: 'local_file_write_atomic',
    paths: { path: 'write' },
    version: '3.0.0',
    description:
      '修改本机已有的文本文件（不超过 1 MiB）：用 operations 替换几处文字，其余保持不变；或用 content 写入全部内容，此时必须提供 expectedSha256。保留原编码和备份，返回的 changeId 可用 local_file_rollback 撤销',
    capability: 'file.write.atomic',
    executionClass: 'bounded_mutation',
    properties: {
      path: FILE,
      expectedVersion: DIGEST,
      expectedSha256: SHA256,
      content: {
        type: 'string',
        maxLength: MAX_CHANGED_BYTES,
        description: '完整的新内容，与 operations 二选一',
      },
      operations: PATCH_OPERATIONS,
    },
    required: ['path'],
  },
  {
    name: 'local_file_delete',
    paths: { path: 'entry' },
    version: '3.0.0',
    description: '把一个本机文件（不超过 1 MiB）移入回收站；不支持目录和永久删除',
    capability: 'file.delete',
    executionClass: 'high_impact',
    properties: {
      path: FILE,
      expectedVersion: DIGEST,
      expectedSha256: SHA256,
      mode: { type: 'string', enum: ['trash'] },
    },
    required: ['path', 'expectedSha256', 'mode'],
  },
  {
    name: 'local_file_rollback',
    paths: {},
    // The model gives only a changeId, so paths is empty and the file is named by this function
    // instead. It yields undefined unless path is a string.
    pathBehind: ({ path }) => (typeof path === 'string' ? path : undefined),
    version: '3.0.0',
    description: '撤销 local_file_write_atomic 的一次修改；此后文件又被改动时拒绝',
    capability: 'file.write.atomic',
    executionClass: 'bounded_mutation',
    properties: { changeId: { type: 'string', pattern: '^[a-f0-9]{48}$' } },
    required: ['changeId'],
  },
];

/**
 * The exported tools keep the order of the table.
 */
export const localNativeFileTools = TOOLS.map(fileTool);
