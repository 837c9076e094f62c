import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';

/** `sudo` has refused this login, and will refuse it whatever it is asked for. */
export class NoRoot extends Refusal {
  constructor(reason = '') {
    super(`${reason.trimEnd()}\n${say('AGENT_SUDO_HINT')}`.trimStart());
  }
}
