import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { AgentFindings } from '../../../../types/agent_findings';
import { shellWord } from '../../../server/shell_word';
import { findingsOf } from '../findings';
import { schemaOf } from '../schema';
import { CONFIG_CHECKS, programOf, WITH_ADMIN_COMMANDS } from './config_checks';
import { ADVISE_ROOT } from './server_facts';
import { fieldsOf, giveUp } from './server_script';
import { complaintOf, executeAgentCommand, lookOrRefuse, serverTool } from './server_tool';
import { requireSystemd, serviceName } from './services';

const SERVICE_ACTIONS = ['reload', 'restart', 'start', 'stop', 'enable', 'disable'];
/** The actions after which the program runs with its current settings. */
const STARTING = ['reload', 'restart', 'start'];
/** The actions that decide whether the service starts with the machine. */
const LASTING = ['enable', 'disable'];

/**
 * What `systemctl is-enabled` says after such an action. It has to be asked, as enabling also succeeds for a
 * service that can't start with the machine.
 */
const AT_BOOT = /^enabled/;
const NOT_AT_BOOT = /^(static|disabled|masked|transient)/;

/** Services without which nobody could log in any more to start them again. */
const WAY_IN = /^(sshd?|dropbear|networking|network|NetworkManager|systemd-networkd)(\.\w+)?$/;

/**
 * Units that stand for the machine's whole state, or for all programs of somebody. Restarting one would power
 * the server off, suspend it, or end what nobody was asked about.
 */
const WHOLE_STATE =
  /\.(?:target|slice|scope)$|^systemd-(?:poweroff|reboot|soft-reboot|halt|kexec|suspend|hibernate|hybrid-sleep|suspend-then-hibernate)(?:\.service)?$/;

/** Services that keep intruders out, or would tell that somebody has come in. */
const PROTECTION =
  /^(ufw|firewalld|nftables|ip6?tables|netfilter-persistent|fail2ban|crowdsec.*|sshguard|auditd|apparmor|wazuh.*|falco.*|r?syslog(-ng)?|systemd-journald)(\.\w+)?$/;

export const serviceActionTool = serverTool({
  definition: {
    name: 'ssh_service_action',
    description:
      '对 systemd 服务执行一个动作：reload、restart、start、stop，或设置开机启动 enable、disable；返回前后状态；启动后会观察 5 秒，期间退出即为失败。nginx、Apache 和 sshd 会先检查配置，未通过则不执行。',
    parameters: schemaOf(
      {
        service: { type: 'string', description: 'systemd unit 名称，例如 nginx.service' },
        action: { type: 'string', enum: SERVICE_ACTIONS, description: '服务动作' },
      },
      ['service', 'action'],
    ),
  },
  paths: {},
  version: '1.0.0',
  risk: 'write',
  riskOf: ({ service, action }) =>
    ['stop', 'disable'].includes(String(action)) && PROTECTION.test(String(service).trim())
      ? 'destructive'
      : 'write',
  approvalScopes: ['once'],
  timeoutMs: 35_000,
  capability: 'service.systemd.action',
  async look(context, args) {
    const { service } = buildServiceActionCommand(args.service, args.action);
    const command = `${requireSystemd}
unit=${shellWord(service)}
[ "$(systemctl show --property=LoadState -- "$unit")" != LoadState=not-found ] || ${giveUp(66, 'AGENT_SERVICE_MISSING', service)}
${ADVISE_ROOT}
${FIND_PROGRAM}
printf 'program=%s\\nstatus=%s\\n' "$program" "$(systemctl is-active -- "$unit" 2>&1)"`;
    const { program, status } = fieldsOf(await lookOrRefuse(context, command));
    return { program, status };
  },
  async execute(context, args) {
    const found = findingsOf(args);
    const { command, ...asked } = buildServiceActionCommand(args.service, args.action, found);
    // systemd carries an action out even if nobody waits for it any more.
    const limits = { timeoutMs: 30_000, maxOutputChars: 65_536, runsToEnd: true };
    const execution = await executeAgentCommand(context, command, limits);
    if (execution.truncated) return { ok: false, error: say('AGENT_SERVICE_TRUNCATED') };
    const isNotBegun = !execution.stdout.includes('action_code=');
    if (isNotBegun) return { ok: false, data: { ...asked, execution }, error: complaintOf(execution) };

    const result = parseServiceActionOutput(execution.stdout);
    const data = { ...asked, ...result, execution };
    const isDone = execution.exitCode === 0 && result.actionCode === 0;
    if (isDone && isAsMeant(asked.action, result)) return { ok: true, data };
    // After an action that was carried out, the error output holds only warnings, which don't tell why the
    // service is down.
    return { ok: false, data, error: (!isDone && execution.stderr) || tellState(asked.action, result) };
  },
});

type ServiceState = ReturnType<typeof parseServiceActionOutput>;

/** Whether the service is one that does a single job and ends, and has done it. */
const hasDoneItsWork = ({ type, statusAfter, result }: ServiceState) =>
  type === 'oneshot' && result === 'success' && ['active', 'inactive'].includes(statusAfter);

function isAsMeant(action: string, state: ServiceState): boolean {
  const { statusAfter, atBoot = '', restarts } = state;
  if (action === 'enable') return !NOT_AT_BOOT.test(atBoot);
  if (action === 'disable') return !AT_BOOT.test(atBoot);
  const isActive = statusAfter === 'active';
  return STARTING.includes(action) ? hasDoneItsWork(state) || (isActive && restarts === 0) : !isActive;
}

function tellState(action: string, { statusAfter, atBoot, restarts, result }: ServiceState): string {
  const facts = [
    say('AGENT_SERVICE_STATE', { action, state: atBoot ?? statusAfter }),
    ...(restarts > 0 ? [say('AGENT_SERVICE_RESTARTS', { seconds: WATCH_SECONDS, count: restarts })] : []),
    ...(result && result !== 'success' ? [say('AGENT_SERVICE_RESULT', { result })] : []),
  ];
  return facts.join(say('AGENT_COMMA'));
}

/** Many services only fail a moment after the start, for instance over their settings. */
const WATCH_SECONDS = 5;

/** Watches a started unit, and prints its state and how often it was restarted meanwhile. */
const WATCH = `known() { systemctl show --property="$1" -- "$unit" 2>/dev/null | sed -n "s/^$1=//p"; }
first=$(known NRestarts)
type=$(known Type)
seconds=0
while [ "$action_code" = 0 ] && [ "$type" != oneshot ] && [ $seconds -lt ${WATCH_SECONDS} ]; do
[ "$(systemctl is-active -- "$unit" 2>&1)" != failed ] || break
sleep 1
seconds=$((seconds + 1))
done
last=$(known NRestarts)
printf '\nresult=%s\ntype=%s\nrestarts=%s\n' "$(known Result)" "$type" "$((\${last:-0} - \${first:-0}))"
`;

/** Whether the file of the unit was changed and systemd still works with the old one. */
const IS_STALE = `systemctl show --property=NeedDaemonReload -- "$unit" | grep -q yes`;

/**
 * Finds what the unit will run from its next start on, as its file may name another program by the time that
 * the person has said yes. An empty value in a file takes back those before it.
 */
const FIND_PROGRAM = String.raw`loaded_program() { systemctl show --property=ExecStart -- "$unit" | sed -n 's/.*argv\[\]=\(.*\) ; ignore_errors=.*/\1/p' | tr '\n' ' '; }
program_in_file() {
systemctl cat -- "$unit" 2>/dev/null | awk '
/^[#;]/ { next }
{ line = line $0 }
sub(/\\$/, " ", line) { next }
sub(/^[ \t]*ExecStart[ \t]*=[ \t]*[-@:+!|]*/, "", line) { gsub(/["'\'']/, "", line); gsub(/[ \t]+/, " ", line); all = line == "" ? "" : all line " " }
{ line = "" }
END { print all }'
}
if ${IS_STALE}; then program=$(program_in_file); else program=$(loaded_program); fi`;

/**
 * Ends the script if the unit isn't as the person saw it. If somebody has stopped it since, they had a
 * reason, and a restart would start it again.
 */
function requireAsFound({ program, status }: AgentFindings, service: string, action: string): string {
  const changed = giveUp(CHANGED, 'AGENT_FOUND_CHANGED', service);
  const wasUp = action === 'restart' && status !== 'inactive';
  return `${FIND_PROGRAM}
[ "$program" = ${shellWord(String(program))} ] || ${changed}
${wasUp ? `[ "$(systemctl is-active -- "$unit" 2>&1)" != inactive ] || ${changed}\n` : ''}`;
}

const CHANGED = 75;
const REFUSED = 'AGENT_SERVICE_CHECK_REFUSED';

/** Has the program check its settings first: if it refuses them, it goes on running with the old ones. */
function checkFirst(service: string): string {
  const program = programOf(service);
  if (!program) return '';
  return `${WITH_ADMIN_COMMANDS}
${CONFIG_CHECKS}
said=$(check ${program}) || { printf '%s\\n%s\\n' '${REFUSED}' "$said" >&2; exit 78; }
`;
}

/**
 * Has systemd read the file of the unit if it was changed. Only then is it certain which program the file
 * names.
 */
const takeChanges = (service: string, found: AgentFindings | undefined) => `if ${IS_STALE}; then
systemctl daemon-reload || exit
${found ? `[ "$(loaded_program)" = "$program" ] || ${giveUp(CHANGED, 'AGENT_FOUND_CHANGED', service)}` : ''}
fi
`;

export function buildServiceActionCommand(unit: unknown, asked: unknown, found?: AgentFindings) {
  const service = serviceName(unit);
  const action = SERVICE_ACTIONS.find((one) => one === asked);
  if (!action) throw new Refusal(say('AGENT_SERVICE_ACTION'));
  if (WHOLE_STATE.test(service)) throw new Refusal(say('AGENT_SERVICE_WHOLE_HOST'));
  if (!STARTING.includes(action) && action !== 'enable' && WAY_IN.test(service))
    throw new Refusal(say('AGENT_SERVICE_WAY_IN'));
  const command = `${requireSystemd}
unit=${shellWord(service)}
${found ? requireAsFound(found, service, action) : ''}${STARTING.includes(action) ? `${checkFirst(service)}${takeChanges(service, found)}` : ''}before=$(systemctl is-active -- "$unit" 2>&1)
systemctl ${action} -- "$unit"
action_code=$?
${STARTING.includes(action) ? WATCH : ''}after=$(systemctl is-active -- "$unit" 2>&1)
${LASTING.includes(action) ? `printf '\\nat_boot=%s\\n' "$(systemctl is-enabled -- "$unit" 2>/dev/null)"\n` : ''}printf '\\nstatus_before=%s\\nstatus_after=%s\\naction_code=%s\\n' "$before" "$after" "$action_code"
exit "$action_code"`;
  return { service, action, command };
}

export function parseServiceActionOutput(stdout: string) {
  const fields = fieldsOf(stdout);
  const { status_before, status_after, action_code = '', result = '', type = '', restarts = 0 } = fields;
  const { at_boot: atBoot } = fields;
  const actionCode = Number(action_code);
  if (!/^\d+$/.test(action_code) || actionCode > 255) throw new Refusal(say('AGENT_SERVICE_UNREADABLE'));
  const [statusBefore, statusAfter] = [status_before ?? 'unknown', status_after ?? 'unknown'];
  const states = { statusBefore, statusAfter, ...(atBoot !== undefined && { atBoot }) };
  return { ...states, actionCode, result, type, restarts: Number(restarts) };
}
