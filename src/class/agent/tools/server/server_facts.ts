import type { AgentToolContext } from '../tool';
import { fieldsOf, giveUp } from './server_script';
import { executeAgentCommand } from './server_tool';

/** What the facts say about `sudo` if it has refused this login. */
export const SUDO_REFUSES = 'asks for a password, so asRoot fails';

/**
 * Sets `$sudo` to whether this login can be root. `sudo` is only tried for members of these groups: it would
 * report anybody else to the administrator.
 */
const TRY_SUDO = `case " $(id -u) $(id -nG) " in
  ' 0 '*) sudo='not needed' ;;
  *' sudo '* | *' wheel '* | *' admin '*) sudo -n true 2>/dev/null && sudo=yes || sudo='${SUDO_REFUSES}' ;;
  *) sudo=unknown ;;
esac`;

/**
 * Ends a script that looks before the person is asked, if what follows needs root and this login can have it:
 * else they would say yes to a failure first, and then to the same as root.
 */
export const ADVISE_ROOT = `${TRY_SUDO}
[ "$sudo" != yes ] || ${giveUp(77, 'AGENT_ROOT_HINT')}`;

const SERVER_FACTS_COMMAND = String.raw`export LC_ALL=C
system=$( (. /etc/os-release && printf '%s' "$PRETTY_NAME") 2>/dev/null)
[ -n "$system" ] || system=$(uname -sr)
printf 'system=%s\n' "$system"
printf 'user=%s\nhome=%s\n' "$(id -un)" "$HOME"
${TRY_SUDO}
printf 'sudo=%s\n' "$sudo"
[ -d /run/systemd/system ] && echo systemd=yes || echo systemd=no
command -v docker >/dev/null && echo docker=yes || echo docker=no`;

/** Reads the facts that decide how things are done on a server, so that the model needn't ask for them. */
export async function readServerFacts(context: AgentToolContext) {
  const asked = { ...context, asRoot: false, requiredCapabilities: ['system.snapshot' as const] };
  const { stdout } = await executeAgentCommand(asked, SERVER_FACTS_COMMAND, { timeoutMs: 5000 });
  return fieldsOf(stdout);
}
