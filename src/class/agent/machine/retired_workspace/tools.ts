/**
 * Tools with which a model would work in the authorised folder. No model is offered them: four have the same
 * names as the tools for this machine's environments, and the current router leads to no folder.
 */
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import type { LocalExecutionClass } from '../../../../rules/agent_permissions';
import type { AgentResourceRef } from '../../../../types/agent_resource';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { requireResourceTarget } from '../../resources/file_input';
import { LOCAL_TOOL_RISKS } from '../../tools/local_tool';
import { schemaOf } from '../../tools/schema';
import type { AgentTool, AgentToolContext } from '../../tools/tool';
import { type Fields, readFields } from '../calls/request';
import { deleteRequest, rollbackRequest, writeRequest } from '../files/requests';
import type { RollbackResult, WorkspaceWrite, WriteResult } from './changes';
import { validateLocalAgentCommand, type WorkspaceCommand } from './command_request';
import type { CommandResult } from './commands';
import { LocalAgentError, orRefuse } from './errors';
import type { LocalAgentFiles, WorkspaceSearch } from './files';
import { LOCAL_AGENT_ADAPTER } from './resources';
import type { TrashResult, WorkspaceDeletion } from './trash';

type Routed<Input, Result> = (
  context: WorkspaceToolContext,
  ref: AgentResourceRef,
  input: Input,
) => Promise<Result>;

interface WorkspaceRouter {
  localWrite: Routed<WorkspaceWrite, WriteResult>;
  localRollback: Routed<string, RollbackResult>;
  localDelete: Routed<WorkspaceDeletion, TrashResult>;
  localCommand: Routed<WorkspaceCommand, CommandResult>;
  searchWorkspace: Routed<WorkspaceSearch, Awaited<ReturnType<LocalAgentFiles['search']>>>;
}

export interface WorkspaceToolContext extends Pick<AgentToolContext, 'targetRef' | 'boundTargets'> {
  executionRouter: WorkspaceRouter;
}

export interface WorkspaceTool extends Omit<AgentTool, 'execute' | 'paths'> {
  execute(context: WorkspaceToolContext, args: Record<string, unknown>): Promise<AgentToolResult>;
}

interface Description extends Partial<Pick<AgentTool, 'risk' | 'timeoutMs'>> {
  name: string;
  description: string;
  executionClass: LocalExecutionClass;
  capability: AgentCapability;
  properties: Record<string, object>;
  required: string[];
}

const describe = ({
  name,
  description,
  executionClass,
  capability,
  properties,
  required,
  risk = LOCAL_TOOL_RISKS[executionClass],
  timeoutMs = 35_000,
}: Description): Omit<WorkspaceTool, 'execute'> => ({
  definition: { name, description, parameters: schemaOf(properties, required) },
  ...{ risk, timeoutMs },
  version: '2.0.0',
  targetKinds: ['terminal'],
  executionAdapterIds: [LOCAL_AGENT_ADAPTER.id],
  localExecutionClass: executionClass,
  approvalScopes: executionClass === 'bounded_mutation' ? ['once', 'call_signature'] : ['once'],
  requiredCapabilities: [capability],
});

const SUCCESS: readonly string[] = ['applied', 'rolled_back', 'trashed', 'completed'];

type OperationResult = WriteResult | RollbackResult | TrashResult | CommandResult;

/** Makes a tool that changes something. All its arguments are checked before the call is handed on. */
function operationTool<Input>(
  description: Description,
  read: (given: Fields) => Input,
  carryOut: (router: WorkspaceRouter) => Routed<Input, OperationResult>,
): WorkspaceTool {
  return {
    ...describe(description),
    async execute(context, args) {
      try {
        const allowed = [...Object.keys(description.properties), 'targetRef'];
        const input = read(orRefuse('LOCAL_REQUEST_INVALID', () => readFields(args, allowed)));
        const ref = requireResourceTarget(context.targetRef, 'terminal', context.boundTargets);
        const result = await carryOut(context.executionRouter)(context, ref, input);
        const error = 'code' in result ? result.code : undefined;
        return { ok: SUCCESS.includes(result.status), data: result, ...(error && { error }) };
      } catch (error) {
        const message = error instanceof Error ? error.message : '';
        return { ok: false, error: /^LOCAL_[A-Z_]+$/.test(message) ? message : 'LOCAL_INTERNAL_ERROR' };
      }
    },
  };
}

const text = (maxLength: number) => ({ type: 'string', minLength: 1, maxLength });
const integer = (minimum: number, maximum: number) => ({ type: 'integer', minimum, maximum });
const DIGEST = { type: 'string', pattern: '^[a-f0-9]{64}$' };

const readWithPath = <Input>(given: Fields, read: (given: Fields) => Input): Input & { path: string } => {
  const { path } = given;
  if (typeof path !== 'string') throw new LocalAgentError('LOCAL_REQUEST_INVALID');
  return { path, ...orRefuse('LOCAL_REQUEST_INVALID', () => read(given)) };
};

export const localFileWriteAtomicTool = operationTool(
  {
    name: 'local_file_write_atomic',
    description:
      '在当前授权本机文件夹内原子替换一个已存在的普通 UTF-8 文件（最多 64 KiB）。先用 file_stat 获取完整 sha256；权限按普通修改类别判断，审批绑定精确内容，保存前创建可恢复备份，不支持链接或敏感文件。',
    executionClass: 'bounded_mutation',
    capability: 'file.write.atomic',
    properties: { path: text(4096), expectedSha256: DIGEST, content: { type: 'string', maxLength: 65_536 } },
    required: ['path', 'expectedSha256', 'content'],
  },
  (given) => readWithPath(given, writeRequest.read),
  (router) => router.localWrite,
);

export const localFileRollbackTool = operationTool(
  {
    name: 'local_file_rollback',
    description: '恢复当前本机授权中的 Agent 文件备份。只恢复版本与摘要仍然匹配的文件；外部修改后拒绝覆盖。',
    executionClass: 'bounded_mutation',
    capability: 'file.write.atomic',
    properties: { changeId: { type: 'string', pattern: '^[a-f0-9]{48}$' } },
    required: ['changeId'],
  },
  (given) => orRefuse('LOCAL_REQUEST_INVALID', () => rollbackRequest.read(given)).changeId,
  (router) => router.localRollback,
);

export const localFileDeleteTool = operationTool(
  {
    name: 'local_file_delete',
    description:
      '将授权文件夹内一个普通文件（最多 64 KiB）移入系统回收站。权限按高影响类别判断，审批仅允许本次目标和摘要，不接受目录、链接、递归或永久删除；回收站失败不降级。',
    executionClass: 'high_impact',
    capability: 'file.delete',
    properties: { path: text(4096), expectedSha256: DIGEST, mode: { type: 'string', enum: ['trash'] } },
    required: ['path', 'expectedSha256', 'mode'],
  },
  (given) => readWithPath(given, deleteRequest.read),
  (router) => router.localDelete,
);

export const localCommandExecTool = operationTool(
  {
    name: 'local_command_exec',
    description:
      '仅在专用工具无法完成时，按任意命令权限类别执行本机非交互前台命令（需要审批时仅允许本次）；不支持启动后台守护程序或委派给系统服务。初始 cwd 必须在授权文件夹内，但命令以当前用户权限运行，可访问文件夹外文件和网络，cwd 不是 OS 沙箱。无人工 PTY、无主进程秘密环境；危险命令拒绝，取消不撤回已发生的副作用。',
    executionClass: 'arbitrary_command',
    timeoutMs: 125_000,
    capability: 'command.exec',
    properties: {
      command: text(8192),
      cwd: text(4096),
      missingCapability: text(500),
      timeoutMs: integer(1000, 120_000),
      maxOutputChars: integer(1024, 262_144),
    },
    required: ['command', 'cwd', 'missingCapability'],
  },
  validateLocalAgentCommand,
  (router) => router.localCommand,
);

export const localWorkspaceSearchTool: WorkspaceTool = {
  ...describe({
    name: 'local_workspace_search',
    description:
      '在用户授权的本机工作区递归搜索文件名或 UTF-8 文本。跳过链接、敏感路径、.git 与 node_modules；扫描、内容及结果均有硬上限。',
    executionClass: 'read',
    risk: 'controlled',
    timeoutMs: 25_000,
    capability: 'file.search',
    properties: {
      query: text(256),
      mode: { type: 'string', enum: ['name', 'content'] },
      maxDepth: integer(1, 16),
      limit: integer(1, 200),
    },
    required: ['query', 'mode'],
  }),
  async execute(context, { query, mode, maxDepth = 8, limit = 100 }) {
    try {
      const ref = requireResourceTarget(context.targetRef, 'terminal', context.boundTargets);
      const isSound =
        typeof query === 'string' &&
        query.length <= 256 &&
        (mode === 'name' || mode === 'content') &&
        typeof maxDepth === 'number' &&
        typeof limit === 'number';
      if (!isSound) throw new LocalAgentError('LOCAL_REQUEST_INVALID');
      const input: WorkspaceSearch = { query, mode, maxDepth, limit };
      return { ok: true, data: await context.executionRouter.searchWorkspace(context, ref, input) };
    } catch (error) {
      return { ok: false, error: error instanceof Error ? error.message : 'LOCAL_INTERNAL_ERROR' };
    }
  },
};
