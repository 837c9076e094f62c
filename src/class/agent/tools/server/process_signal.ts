/*
 * Sends one signal from a fixed list to one process, in two stages that share
 * `buildProcessSignalCommand`. The look stage validates the arguments, refuses protected processes
 * and records the start time and command line of the process. The execute stage puts these
 * findings into its script, which reads both again and stops if they differ, so that a reused PID
 * doesn't get the signal. Both stages refuse protected processes on the server itself, where the
 * name can be read.
 */
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { AgentFindings } from '../../../../types/agent_findings';
import { shellWord } from '../../../server/shell_word';
import { findingsOf } from '../findings';
import { schemaOf } from '../schema';
import { MAX_PID } from './processes';
import { fromBase64 } from './server_file';
import { fieldsOf, giveUp } from './server_script';
import { commandResult, executeAgentCommand, lookOrRefuse, serverTool } from './server_tool';

const AGENT_PROCESS_SIGNALS = ['HUP', 'INT', 'TERM', 'USR1', 'USR2', 'STOP', 'CONT', 'KILL'];

export const processSignalTool = serverTool({
  definition: {
    name: 'ssh_process_signal',
    description: '向指定 Linux 进程发送白名单信号。PID 和信号固定校验，操作需要精确参数审批。',
    parameters: schemaOf(
      {
        pid: { type: 'integer', minimum: 1, maximum: MAX_PID, description: '目标进程 PID' },
        signal: { type: 'string', enum: AGENT_PROCESS_SIGNALS, description: '要发送的 POSIX 信号' },
      },
      ['pid', 'signal'],
    ),
  },
  paths: {},
  version: '1.0.0',
  risk: 'write',
  timeoutMs: 15_000,
  capability: 'process.signal',
  // Nothing is sent here. For a PID that doesn't exist, `refuseWayIn` reads an empty name and lets
  // it pass, and `identify` then reports the process as missing.
  async look(context, args) {
    const { pid, signal } = buildProcessSignalCommand(args.pid, args.signal);
    const command = `export LC_ALL=C
${refuseWayIn(pid, signal)}
${identify(pid)}
printf 'process=%s\\nuser=%s\\n' "$process" "$(stat -c %U /proc/${pid})"`;
    const { process = '', user = '' } = fieldsOf(await lookOrRefuse(context, command));
    // `process` is the start time, a space and the command line in Base64, which holds no spaces
    // itself. So `8412 c2xlZXAgNjAxIA==` splits into two parts, and the second decodes to `sleep
    // 601 `.
    const [, line = ''] = process.split(' ');
    // `process` is what the execute stage compares; `program` is its readable form, also named if
    // the comparison fails. The trim removes the space that the last zero byte of the command line
    // became.
    return { process, user, program: fromBase64(line)?.toString().trim() };
  },
  async execute(context, args) {
    const { command, ...asked } = buildProcessSignalCommand(args.pid, args.signal, findingsOf(args));
    const limits = { timeoutMs: 10_000, maxOutputChars: 65_536, runsToEnd: true };
    return commandResult(await executeAgentCommand(context, command, limits), asked, {
      ended: say('AGENT_SIGNAL_ENDED'),
    });
  },
});

/**
 * Cuts the command line before it is encoded. Kernel threads have an empty one, so `identify`
 * takes their short name instead. It also drops everything up to the last `) ` of `stat`, as a
 * name may hold spaces or brackets; the start time, field 22, is then the 20th.
 */
const MAX_PROGRAM_BYTES = 4096;

/** Reads when the process began and its command line: its number may soon belong to another process. */
const identify = (
  pid: number,
) => `about=$(cat /proc/${pid}/stat 2>/dev/null) || ${giveUp(1, 'AGENT_PROCESS_MISSING')}
line=$(tr '\\0' ' ' </proc/${pid}/cmdline | head -c ${MAX_PROGRAM_BYTES} | base64 | tr -d '\\n')
[ "$line" ] || line=$(base64 </proc/${pid}/comm)
set -- \${about##*) }
process="\${20} $line"`;

/**
 * Both values end up unquoted in the script, so the PID must be a whole number in range and the
 * signal is taken from the list, not from the argument. The order in the script matters: identity,
 * then protected names, then `kill`. The exit code of `kill` is saved at once, because the
 * `printf` after it would replace it.
 */
export function buildProcessSignalCommand(process: unknown, name: unknown, found?: AgentFindings) {
  const pid = typeof process === 'string' && /^\d+$/.test(process) ? Number(process) : process;
  if (typeof pid !== 'number' || !Number.isInteger(pid) || pid < 1 || pid > MAX_PID)
    throw new Refusal(say('AGENT_PID_INVALID'));
  const signal = AGENT_PROCESS_SIGNALS.find((one) => one === name);
  if (!signal) throw new Refusal(say('AGENT_SIGNAL_UNKNOWN'));
  // There is no `--` before the number, as BusyBox would take that for a process.
  const command = `export LC_ALL=C
${found ? requireProcess(pid, found) : ''}
${refuseWayIn(pid, signal)}
kill -s ${signal} ${pid}
action_code=$?
printf 'pid=%s\\nsignal=%s\\naction_code=%s\\n' ${pid} ${signal} "$action_code"
exit "$action_code"`;
  return { pid, signal, command };
}

/**
 * Refuses signals to programs without which nobody could log in any more. They are reloaded by the tool for
 * services, which has the settings checked first. Process 1 is refused, too, as a signal to it can end or
 * restart the machine.
 */
const refuseWayIn = (pid: number, signal: string) => `name=$(cat /proc/${pid}/comm 2>/dev/null)
case ${signal}:${pid}:$name in
CONT:*) ;;
*:1:* | *:*:${WAY_IN_PROGRAMS.join(' | *:*:')}) ${giveUp(77, 'AGENT_WAY_IN_PROCESS')} ;;
esac`;

/**
 * These are shell patterns, joined into one `case` branch: `HUP:812:sshd` matches `*:*:sshd`,
 * while `CONT:812:sshd` has already left through the branch before. The kernel cuts names to 15
 * characters, so `systemd-networkd` appears as `systemd-network` and the full name would never
 * match.
 */
const WAY_IN_PROGRAMS = [
  ...['sshd', 'sshd-*', 'dropbear', 'systemd', 'systemd-network*', 'systemd-logind', 'dbus-daemon'],
  ...['dbus-broker*', 'NetworkManager', 'dhclient', 'dhcpcd', 'wpa_supplicant', 'tailscaled', 'openvpn'],
];

/**
 * Placed ahead of `kill` with as little as possible between them. The recorded text contains a
 * space and came from the server, so it is quoted as one word.
 */
const requireProcess = (pid: number, { process, program }: AgentFindings) => `${identify(pid)}
[ "$process" = ${shellWord(String(process))} ] || ${giveUp(75, 'AGENT_FOUND_CHANGED', String(program))}`;
