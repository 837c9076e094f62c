/** Tools that look up and install packages, whichever package manager the server has. */

import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { AgentFindings } from '../../../../types/agent_findings';
import { shellWord } from '../../../server/shell_word';
import { trimmedText } from '../../../trimmed_text';
import { findingsOf } from '../findings';
import { schemaOf } from '../schema';
import { ADVISE_ROOT } from './server_facts';
import { filtered, giveUp } from './server_script';
import {
  commandResult,
  executeAgentCommand,
  lookOrRefuse,
  outputResult,
  runningResult,
  serverTool,
} from './server_tool';

const SSH_PACKAGE_NAME_MAX_CHARS = 128;
const NAME = {
  type: 'string',
  minLength: 1,
  maxLength: SSH_PACKAGE_NAME_MAX_CHARS,
  description: '软件包名称',
};
const PACKAGE_NAME = /^[A-Za-z\d][\w+.:@-]*$/;
const NO_MANAGER = giveUp(69, 'AGENT_NO_MANAGER');

export function validatePackageName(value: unknown): string {
  const name = trimmedText(value);
  if (name.length > SSH_PACKAGE_NAME_MAX_CHARS || !PACKAGE_NAME.test(name))
    throw new Refusal(say('AGENT_PACKAGE_NAME_INVALID'));
  return name;
}

export const packageQueryTool = serverTool({
  definition: {
    name: 'ssh_package_query',
    description:
      '查询 Linux 主机上单个软件包的安装状态和版本，支持常见包管理器。不会安装、升级或删除软件包。',
    parameters: schemaOf(
      {
        name: NAME,
      },
      ['name'],
    ),
  },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 15_000,
  capability: 'package.query',
  async execute(context, args) {
    const { name, command } = buildPackageQueryCommand(args.name);
    const execution = await executeAgentCommand(context, command, {
      timeoutMs: 10_000,
      maxOutputChars: 65_536,
    });
    return outputResult(execution, { package: name, execution });
  },
});

export function buildPackageQueryCommand(asked: unknown) {
  const name = validatePackageName(asked);
  const command = `export LC_ALL=C
name=${shellWord(name)}
if command -v dpkg-query >/dev/null; then printf 'manager=dpkg\\n'
dpkg-query -W -f='name=\${binary:Package}\\nversion=\${Version}\\narchitecture=\${Architecture}\\nstatus=\${db:Status-Status}\\n' -- "$name"
elif command -v rpm >/dev/null; then printf 'manager=rpm\\n'
rpm -q --queryformat 'name=%{NAME}\\nversion=%{VERSION}-%{RELEASE}\\narchitecture=%{ARCH}\\nstatus=installed\\n' -- "$name"
elif command -v apk >/dev/null; then printf 'manager=apk\\n'
apk info -e -- "$name" && apk info -a -- "$name"
elif command -v pacman >/dev/null; then printf 'manager=pacman\\n'
pacman -Qi -- "$name"
else ${NO_MANAGER}; fi`;
  return { name, command };
}

const SSH_PACKAGE_ACTIONS = ['install', 'upgrade'];

export const packageActionTool = serverTool({
  definition: {
    name: 'ssh_package_action',
    description:
      '在 Linux 主机上安装或升级单个软件包。仅使用固定包管理器模板，操作需要精确参数审批；不支持删除或任意命令。',
    parameters: schemaOf(
      {
        name: NAME,
        action: { type: 'string', enum: SSH_PACKAGE_ACTIONS, description: '固定的软件包动作' },
      },
      ['name', 'action'],
    ),
  },
  paths: {},
  version: '1.0.0',
  risk: 'write',
  timeoutMs: 120_000,
  capability: 'package.install',
  async look(context, args) {
    const { planned } = buildPackageActionCommand(args.name, args.action);
    return { packages: (await lookOrRefuse(context, `${ADVISE_ROOT}\n${planned}`, 60_000)).trim() };
  },
  async execute(context, args) {
    const { name, action, command } = buildPackageActionCommand(args.name, args.action, findingsOf(args));
    const limits = { timeoutMs: 110_000, maxOutputChars: 65_536, runsToEnd: true, mayTakeLong: true };
    const execution = await executeAgentCommand(context, command, limits);
    if (execution.running) return runningResult(execution, { package: name, action });
    return commandResult(execution, { package: name, action }, { ended: say('AGENT_PACKAGE_ENDED') });
  },
});

/** How long apt waits for its lock, for instance while the server is updating itself. */
const LOCK_WAIT_SECONDS = 600;

/**
 * A new server or container has no package lists yet, and its manager would say that the package doesn't
 * exist.
 */
const REFRESH_EMPTY_LISTS = `case $manager in
apt-get)
lists=/var/lib/apt/lists/
eval "$(apt-config shell lists Dir::State::lists/d 2>/dev/null)"
ls "$lists"*_Packages* >/dev/null 2>&1 || apt-get -qq -o DPkg::Lock::Timeout=${LOCK_WAIT_SECONDS} update >&2 ;;
pacman) ls /var/lib/pacman/sync/*.db >/dev/null 2>&1 || pacman -Sy >&2 ;;
esac`;

/**
 * Nobody is there to answer apt's questions: changed settings files stay as they are, and so do packages that
 * conflict with the new one, which apt would remove. The last option keeps apt from taking an unknown name
 * for a pattern and installing whatever fits it. Without a terminal of its own it draws no progress.
 */
const APT_OPTIONS = [
  '-y --no-install-recommends -o Dpkg::Options::=--force-confdef -o Dpkg::Options::=--force-confold',
  `-o Dpkg::Use-Pty=0 -o DPkg::Lock::Timeout=${LOCK_WAIT_SECONDS} -o APT::Get::Remove=false -o APT::Get::AutomaticRemove=false -o APT::Cmd::Pattern-Only=true`,
].join(' ');

const APT_PLAN = String.raw`sed -n 's/^Inst \([^ ]*\).*(\([^ ]*\).*/\1 \2/p'`;

/** A function that prints each package that would be installed or changed, with its version, one a line. */
const PLAN = `plan() {
case "$manager:$action" in
apt-get:install) ${filtered(`apt-get --simulate install ${APT_OPTIONS} -- "$name"`, APT_PLAN)} ;;
apt-get:upgrade) ${filtered(`apt-get --simulate install --only-upgrade ${APT_OPTIONS} -- "$name"`, APT_PLAN)} ;;
dnf:* | yum:*) "$manager" -q "$action" --assumeno -- "$name" 2>&1 | sed -n 's/^ \\([^ ]*\\)  *[^ ]*  *\\([0-9][^ ]*\\) .*/\\1 \\2/p' ;;
apk:install) apk add --no-cache --simulate -- "$name" | sed -n 's/^([0-9/]*) //p' ;;
apk:upgrade) apk upgrade --no-cache --simulate -- "$name" | sed -n 's/^([0-9/]*) //p' ;;
pacman:*) pacman -S --needed --print --print-format '%n %v' -- "$name" ;;
esac
}`;

const requirePlan = ({ packages }: AgentFindings, name: string) => `${PLAN}
planned=$(plan) || exit
[ "$planned" = ${shellWord(String(packages))} ] || ${giveUp(75, 'AGENT_FOUND_CHANGED', name)}
`;

export function buildPackageActionCommand(asked: unknown, change: unknown, found?: AgentFindings) {
  const name = validatePackageName(asked);
  // If a name ends with a minus, apt removes the package.
  if (name.endsWith('-')) throw new Refusal(say('AGENT_PACKAGE_NAME_INVALID'));
  const action = SSH_PACKAGE_ACTIONS.find((one) => one === change);
  if (!action) throw new Refusal(say('AGENT_PACKAGE_ACTION'));
  // Upgrading a package that isn't installed is refused first: some managers would report success, and others
  // would install it.
  const begin = `export LC_ALL=C
export DEBIAN_FRONTEND=noninteractive
name=${shellWord(name)}
action=${action}
manager=
for one in apt-get dnf yum apk pacman; do
if command -v "$one" >/dev/null; then manager=$one; break; fi
done
[ "$manager" ] || ${NO_MANAGER}
is_installed() {
case $manager in
apt-get) dpkg-query -W -f='\${db:Status-Status}\\n' -- "$name" | grep -qx installed ;;
dnf | yum) rpm -q -- "$name" ;;
apk) apk info -e -- "$name" ;;
pacman) pacman -Q -- "$name" ;;
esac >/dev/null 2>&1
}
[ "$action" = install ] || is_installed || ${giveUp(66, 'AGENT_PACKAGE_NOT_INSTALLED')}
${REFRESH_EMPTY_LISTS}
`;
  const command = `${begin}${found ? requirePlan(found, name) : ''}printf 'manager=%s\\naction=%s\\n' "$manager" "$action"
case "$manager:$action" in
apt-get:install) apt-get install ${APT_OPTIONS} -- "$name" ;;
apt-get:upgrade) apt-get install --only-upgrade ${APT_OPTIONS} -- "$name" ;;
dnf:install) dnf install -y -- "$name" ;;
dnf:upgrade) dnf upgrade -y -- "$name" ;;
yum:install) yum install -y -- "$name" ;;
yum:upgrade) yum update -y -- "$name" ;;
apk:install) apk add --no-cache -- "$name" ;;
apk:upgrade) apk upgrade --no-cache -- "$name" ;;
pacman:*) pacman --noconfirm -S --needed -- "$name" ;;
esac`;
  return { name, action, command, planned: `${begin}${PLAN}\nplan` };
}
