import type { LocalAgentEnvironmentCatalog } from '../types/local_agent_environment';
import type { LocalContextRequest, PreparedLocalContext } from '../types/local_agent_session';
import type { LocalIpcContext } from '../types/local_ipc_context';
import type { ServiceResult } from '../types/service_result';
import { ServiceBase } from './base';

/** This machine as a place for the agent to work. None of it can be used yet, and every operation says so. */
export class LocalAgent extends ServiceBase {
  static override readonly requiresIpcContext = true;

  static listEnvironments(): ServiceResult<LocalAgentEnvironmentCatalog> {
    return unavailable('本机环境检测未完成');
  }

  static prepareContext(
    _context: LocalIpcContext,
    _request: LocalContextRequest,
  ): ServiceResult<PreparedLocalContext> {
    return unavailable('本机执行上下文准备未完成');
  }

  static cancelPreparation(_context: LocalIpcContext, _requestId: string): ServiceResult {
    return unavailable('本机准备取消未完成');
  }

  static revokeExecutions(): ServiceResult<{ authorizationEpoch: number; affectedRunIds: string[] }> {
    return unavailable('本机执行权限撤销未完成');
  }
}

const unavailable = (error: string) => LocalAgent.err(error, 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
