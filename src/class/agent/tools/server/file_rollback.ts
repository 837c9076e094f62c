import { messageOf, Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { AgentFileChangeStatus } from '../../../../types/agent_file_change';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { tellMoved } from '../../../place';
import { AgentFileChangeStore } from '../../records/file_changes';
import { machineOf } from '../../resources/saved_connections';
import { schemaOf } from '../schema';
import { buildAtomicFileRollbackCommand, requireChangeId } from './file_write_script';
import { complaintOf, executeAgentCommand, serverTool } from './server_tool';

export const fileRollbackTool = serverTool({
  definition: {
    name: 'file_rollback',
    description: '按 Agent 文件变更 ID 恢复经过摘要校验的远程备份。当前文件发生后续变化时拒绝覆盖。',
    parameters: schemaOf(
      {
        changeId: { type: 'string', description: '已成功应用且尚未回滚的 Agent 文件变更 ID' },
      },
      ['changeId'],
    ),
  },
  paths: {},
  version: '1.0.0',
  risk: 'write',
  timeoutMs: 25_000,
  capability: 'file.write.atomic',
  async execute(context, args) {
    const changeId = requireChangeId(args.changeId);
    if (!context.terminalId) throw new Refusal('当前 Agent 运行未选择终端');
    const store = new AgentFileChangeStore();
    const change = store.getForRollback(changeId, context.terminalId);
    const now = machineOf('terminal', context.terminalId);
    if (now && change.place && now !== change.place)
      throw new Refusal(say('AGENT_CHANGE_ELSEWHERE', { changes: tellMoved(change.place, now) }));
    const failed = (status: AgentFileChangeStatus, error: string, data?: object): AgentToolResult => {
      store.markRollbackOutcome(change, context, status, error);
      return { ok: false, error, ...(data && { data }) };
    };
    try {
      const { path, backupPath, appliedSha256 } = change;
      // A write that nobody has heard the end of has only been told what to expect.
      const restoredSha256 = change.originalSha256 || change.expectedSha256;
      const command = buildAtomicFileRollbackCommand(path, backupPath, appliedSha256, restoredSha256);
      const execution = await executeAgentCommand(context, command, { timeoutMs: 20_000, runsToEnd: true });
      const data = { changeId, execution };
      if (execution.truncated)
        return failed('rollback_unknown', 'SSH 文件回滚输出被截断，远程状态未知', data);
      if (execution.exitCode !== 0 || !execution.stdout.includes('status=rolled_back'))
        return failed('rollback_failed', complaintOf(execution), data);
      store.markRollbackOutcome(change, context, 'rolled_back');
      return { ok: true, data: { changeId, path, restoredSha256 } };
    } catch (error) {
      return failed('rollback_unknown', messageOf(error), { changeId, status: 'rollback_unknown' });
    }
  },
});
