import { CodedError, Refusal } from '../common/errors';
import { tellFailure } from '../common/tell_failure';
import { AGENT_ERROR_CODES, type AgentErrorCode } from '../rules/agent_error_codes';

/** The first one that a refusal's words match. */
const CODE_OF_WORDS: readonly [RegExp, AgentErrorCode][] = [
  [/不存在/, 'AGENT_NOT_FOUND'],
  [/持久化.*(?:失败|尚未初始化)|schema migration/, 'AGENT_PERSISTENCE_UNAVAILABLE'],
  [/AI|模型|服务商|API Key/, 'AGENT_MODEL_UNAVAILABLE'],
  [
    /不能为空|过长|不合法|必须指定|必须是|超出|无效|缺少|未知字段|重复资源|requestedRefs|资源不可用|冲突/,
    'AGENT_INVALID_INPUT',
  ],
  [/当前|只有|不可|仍在|等待审批|已经/, 'AGENT_INVALID_STATE'],
];

/** How the page is told of a failure. Of one on this machine it gets the code and no other word. */
export function agentApiError(error: unknown): { message: string; code: AgentErrorCode } {
  const local = localCodeOf(error);
  if (local) return { message: local, code: local };
  const message = tellFailure(error);
  // The words of anybody but a domain say nothing about what went wrong here.
  const known = error instanceof Refusal && CODE_OF_WORDS.find(([words]) => words.test(message));
  return { message, code: known ? known[1] : 'AGENT_INTERNAL_ERROR' };
}

function localCodeOf(error: unknown): AgentErrorCode | undefined {
  if (!(error instanceof CodedError)) return undefined;
  if (error.code === 'LOCAL_CALLER_FORBIDDEN') return 'LOCAL_AGENT_CALLER_INVALID';
  return AGENT_ERROR_CODES.find((code) => code.startsWith('LOCAL_AGENT_') && code === error.code);
}
