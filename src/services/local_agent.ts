import type { ServiceFailure } from '../types/service_result';
import { ServiceBase } from './base';

/** This machine as a place for the agent to work. None of it can be used yet, and every operation says so. */
export class LocalAgent extends ServiceBase {
  static override readonly requiresIpcContext = true;

  static listEnvironments(): ServiceFailure {
    return unavailable('本机环境检测未完成');
  }

  static prepareContext(): ServiceFailure {
    return unavailable('本机执行上下文准备未完成');
  }

  static cancelPreparation(): ServiceFailure {
    return unavailable('本机准备取消未完成');
  }

  static revokeExecutions(): ServiceFailure {
    return unavailable('本机执行权限撤销未完成');
  }
}

const unavailable = (error: string) => LocalAgent.err(error, 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
