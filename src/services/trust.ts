import { answerQuestions, dismiss, forgetKnown, openNotices, trust } from '../class/trust/notices';
import type { ServiceResult } from '../types/service_result';
import type { TrustNotice } from '../types/trust';
import { answer, ServiceBase } from './base';

/**
 * The person's decisions about the keys of servers, and their answers to questions at a login. Open notices
 * arrive on `trust_callbacks`.
 */
export class Trust extends ServiceBase {
  static list(): ServiceResult<TrustNotice[]> {
    return Trust.ok(openNotices());
  }

  /** Accepts the key that the server has shown, from now on. */
  static trust(id: string): Promise<ServiceResult> {
    return answer(() => trust(id));
  }

  /** Sends the person's answers to a server that has asked questions at the login. */
  static answer(id: string, answers: string[]): Promise<ServiceResult> {
    return answer(() => answerQuestions(id, answers));
  }

  /** Closes a notice. An unknown key is refused this time. */
  static dismiss(id: string): Promise<ServiceResult> {
    return answer(() => dismiss(id));
  }

  /**
   * Removes the known keys of a server that now shows another one, so that the next connection asks about it.
   */
  static forget(id: string): Promise<ServiceResult> {
    return answer(() => forgetKnown(id));
  }
}
