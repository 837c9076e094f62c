import { buildSettings, isConfigured } from '../../common/build_settings';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { shellWord } from '../server/shell_word';

/**
 * This script runs under any login shell and gets the address and digest of the install script as arguments.
 * Nobody can type a password while it runs, so `sudo` must work without one.
 */
const SCRIPT = [
  'url=$1 digest=$2',
  'if [ "$(id -u)" = 0 ]; then set --; else set -- sudo -n; fi',
  'cd "$(mktemp -d)" || exit',
  'if command -v curl >/dev/null 2>&1; then "$@" curl -fsSLo install.sh "$url"; else "$@" wget -O install.sh "$url"; fi &&' +
    ' echo "$digest  install.sh" | "$@" sha256sum -c - &&' +
    ' "$@" bash install.sh -y --init-term-key',
].join('; ');

/** A line for a server's shell that installs the panel, and then ends the session, whatever the outcome. */
export function installCommand(): string {
  const { panelInstallScriptUrl: url, panelInstallScriptDigest: digest } = buildSettings;
  if (!isConfigured(url)) throw new Refusal(say('PANEL_SCRIPT_UNKNOWN'));
  return `sh -c ${shellWord(SCRIPT)} install ${shellWord(url)} ${shellWord(digest)}; exit\n`;
}
