/** Tools that ask systemd about the services of a server. */

import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { shellWord } from '../../../server/shell_word';
import { trimmedText } from '../../../trimmed_text';
import type { AgentCommandResult } from '../../resources/operations';
import { schemaOf } from '../schema';
import { integerWithin } from './arguments';
import { filtered, giveUp, requireCommands } from './server_script';
import { commandResult, complaintOf, executeAgentCommand, failureOf, serverTool } from './server_tool';

const SERVICE_NAME = /^[\w.@-]{1,128}$/;

export function serviceName(value: unknown): string {
  const name = trimmedText(value);
  if (!SERVICE_NAME.test(name)) throw new Refusal(say('AGENT_SERVICE_NAME_INVALID'));
  return name;
}

export const NO_SYSTEMD = 69;

/** Without this check, a server without systemd would look like one whose service has stopped. */
export const requireSystemd = `export LC_ALL=C
${requireCommands('systemctl')}
systemctl show --property=Version >/dev/null || exit ${NO_SYSTEMD}`;

export const serviceStatusTool = serverTool({
  definition: {
    name: 'ssh_service_status',
    description: '获取指定 systemd 服务的状态和开机启用状态。命令固定且只读。',
    parameters: schemaOf(
      { service: { type: 'string', description: 'systemd unit 名称，例如 nginx.service' } },
      ['service'],
    ),
  },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 20_000,
  capability: 'service.systemd.status',
  async execute(context, { service }) {
    const execution = await executeAgentCommand(context, buildServiceStatusCommand(service), {
      timeoutMs: 15_000,
      maxOutputChars: 65_536,
    });
    const { exitCode } = execution;
    if (exitCode === null || exitCode === NO_SYSTEMD)
      return { ok: false, data: execution, error: complaintOf(execution) };
    // A stopped service is an answer, not a failure.
    return { ok: true, data: execution, metadata: { active: exitCode === 0 } };
  },
});

export function buildServiceStatusCommand(service: unknown): string {
  const unit = shellWord(serviceName(service));
  return `${requireSystemd}
systemctl status --no-pager --full -- ${unit} 2>&1
status=$?
printf '\\n## is-enabled\\n'
systemctl is-enabled -- ${unit} 2>&1
exit $status`;
}

const SERVICE_STATES = ['all', 'running', 'failed', 'inactive'];
const MAX_SERVICES = 300;

export const serviceListTool = serverTool({
  definition: {
    name: 'ssh_service_list',
    description: '列出 Linux 主机上的 systemd 服务，可筛选运行中、失败或非活动状态。命令模板固定且输出有界。',
    parameters: schemaOf({
      state: { type: 'string', enum: SERVICE_STATES, description: '状态筛选，默认 all' },
      limit: {
        type: 'integer',
        minimum: 1,
        maximum: MAX_SERVICES,
        description: '最多返回条目数，默认 100',
      },
    }),
  },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 15_000,
  capability: 'service.systemd.status',
  async execute(context, args) {
    const { command, ...asked } = buildServiceListCommand(args.state, args.limit);
    const limits = { timeoutMs: 10_000, maxOutputChars: 65_536 };
    const execution = await executeAgentCommand(context, command, limits);
    return commandResult(execution, asked, { lineLimit: { most: asked.limit } });
  },
});

export function buildServiceListCommand(asked?: unknown, maxServices?: unknown) {
  const state = SERVICE_STATES.find((one) => one === asked) ?? 'all';
  const limit = integerWithin(maxServices, 100, 1, MAX_SERVICES, 'limit');
  const list = 'systemctl list-units --type=service --all --no-pager --no-legend --plain';
  // A service that fails again and again, and is restarted each time, never has the state "failed".
  const states = state === 'failed' ? 'failed,auto-restart' : state;
  const command = `${requireSystemd}
${filtered(state === 'all' ? list : `${list} --state=${states}`, `head -n ${limit + 1}`)}`;
  return { state, limit, command };
}

const JOURNAL_PRIORITIES = ['emerg', 'alert', 'crit', 'err', 'warning', 'notice', 'info', 'debug'];
const MAX_SINCE_MINUTES = 10_080;
const MAX_JOURNAL_LINES = 500;

export const journalQueryTool = serverTool({
  definition: {
    name: 'ssh_journal_query',
    description: '读取一个 systemd 服务最新的日志，可限定时间范围和级别',
    parameters: schemaOf(
      {
        service: { type: 'string', description: 'systemd unit 名称' },
        sinceMinutes: {
          type: 'integer',
          minimum: 1,
          maximum: MAX_SINCE_MINUTES,
          description: '回溯分钟数，默认 60',
        },
        priority: { type: 'string', enum: JOURNAL_PRIORITIES, description: '最高日志级别，默认 info' },
        limit: {
          type: 'integer',
          minimum: 1,
          maximum: MAX_JOURNAL_LINES,
          description: '最多返回行数，默认 200',
        },
      },
      ['service'],
    ),
  },
  paths: {},
  version: '1.0.0',
  risk: 'controlled',
  approvalScopes: ['once', 'call_signature'],
  timeoutMs: 25_000,
  capability: 'service.systemd.logs',
  async look(context, args) {
    const { service } = buildJournalQueryCommand(args.service, args.sinceMinutes, args.priority, args.limit);
    // The line stays on the server. Only the complaint of a login that may see none matters.
    const script = `${findUnit(service)}
journalctl --no-pager --lines=1 --unit "$unit" >/dev/null`;
    const execution = await executeAgentCommand(context, script, { timeoutMs: 10_000 });
    const failure = isClosed(execution) ? noJournal() : failureOf(execution);
    if (failure) throw new Refusal(failure);
    return undefined;
  },
  async execute(context, { service, sinceMinutes, priority, limit }) {
    const { command, ...asked } = buildJournalQueryCommand(service, sinceMinutes, priority, limit);
    const limits = { timeoutMs: 20_000, maxOutputChars: 65_536 };
    const execution = await executeAgentCommand(context, command, limits);
    if (isClosed(execution)) return { ok: false, data: { ...asked, execution }, error: noJournal() };
    return commandResult(execution, asked, { lineLimit: { most: asked.limit, isLog: true } });
  },
});

/** `journalctl` succeeds even if this login may see no entries at all. */
const isClosed = ({ stderr }: AgentCommandResult) =>
  /not seeing messages|No journal files were (opened|found)/i.test(stderr);

const noJournal = () => say('AGENT_NO_JOURNAL', { hint: say('AGENT_ROOT_HINT') });

/**
 * Sets `$unit` to the name under which the journal knows the service: on some systems, "sshd" is only another
 * name of "ssh". A service that was removed may still have lines. Without systemd, `journalctl` would succeed
 * and give no entries.
 */
const findUnit = (service: string) => `${requireSystemd}
unit=${shellWord(service)}
known=$(systemctl show --property=Id --property=LoadState -- "$unit")
id=$(printf '%s\n' "$known" | sed -n 's/^Id=//p')
unit=\${id:-$unit}
case $known in *LoadState=not-found*)
[ "$(journalctl --quiet --lines=1 --unit "$unit" 2>/dev/null)" ] || ${giveUp(66, 'AGENT_SERVICE_MISSING', service)} ;;
esac`;

export function buildJournalQueryCommand(
  unit: unknown,
  minutes?: unknown,
  level?: unknown,
  maxLines?: unknown,
) {
  const service = serviceName(unit);
  const sinceMinutes = integerWithin(minutes, 60, 1, MAX_SINCE_MINUTES, 'sinceMinutes');
  const priority = JOURNAL_PRIORITIES.find((one) => one === level) ?? 'info';
  const limit = integerWithin(maxLines, 200, 1, MAX_JOURNAL_LINES, 'limit');
  // The limit of `journalctl` itself would count from the oldest line on.
  const journal = `journalctl --no-pager --output=short-iso --unit "$unit" --since '${sinceMinutes} minutes ago' --priority ${priority}`;
  const command = `${findUnit(service)}
${filtered(journal, `tail -n ${limit + 1}`)}`;
  return { service, sinceMinutes, priority, limit, command };
}
