import { answerQuestions, dismiss, forgetKnown, openNotices, trust } from '../class/trust/notices';
import type { ServiceResult } from '../types/service_result';
import type { TrustNotice } from '../types/trust';
import { answer, ServiceBase } from './base';

/**
 * The person's word on the keys of servers, and answers to what servers ask at a login. What is open arrives on
 * `trust_callbacks`.
 */
export class Trust extends ServiceBase {
  static list(): ServiceResult<TrustNotice[]> {
    return Trust.ok(openNotices());
  }

  /** From now on the server is known by the key it has shown. */
  static trust(id: string): Promise<ServiceResult> {
    return answer(() => trust(id));
  }

  /** What the person has written for a server that asks before it lets them in. */
  static answer(id: string, answers: string[]): Promise<ServiceResult> {
    return answer(() => answerQuestions(id, answers));
  }

  /** Closes a notice: an unknown key is refused this once. */
  static dismiss(id: string): Promise<ServiceResult> {
    return answer(() => dismiss(id));
  }

  /** Removes the known keys of a server that now shows another one, so that it can be met anew. */
  static forget(id: string): Promise<ServiceResult> {
    return answer(() => forgetKnown(id));
  }
}
