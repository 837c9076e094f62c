import { Refusal } from '../../common/errors';
import type { AgentErrorCode } from '../../rules/agent_error_codes';

/** The agent says no, with the code by which the page and others tell what kind of no it is. */
export class AgentRefusal extends Refusal {
  constructor(
    readonly code: AgentErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}
