import { Refusal } from '../../common/errors';
import type { AgentErrorCode } from '../../rules/agent_error_codes';

/** A refusal of the agent, with a code that tells the page and others what kind of refusal it is. */
export class AgentRefusal extends Refusal {
  constructor(
    readonly code: AgentErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}
