/** Tools that show how a server is connected, and what it can reach. */

import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { shellWord } from '../../../server/shell_word';
import { trimmedText } from '../../../trimmed_text';
import { probedPage } from '../../policy/known_addresses';
import { schemaOf } from '../schema';
import { integerWithin } from './arguments';
import { giveUp, listening } from './server_script';
import { commandResult, executeAgentCommand, fixedQuestion, serverTool } from './server_tool';

/** The errors of `netstat` are kept: they say what the server lacks. */
const SSH_PORT_LIST_COMMAND = `export LC_ALL=C
${listening('ss -lntup 2>/dev/null || netstat -lntup')}`;

/**
 * `code` keeps a failure while the later sections still run: if `ifconfig` is missing too, routes
 * and DNS are printed all the same and the script ends with 127. If both sections fail, the later
 * code wins. The result of `grep` is not kept, so an absent resolv.conf is no failure.
 */
const SSH_NETWORK_STATUS_COMMAND = `export LC_ALL=C
code=0
printf '## addresses\\n'
ip -brief address show 2>/dev/null || ifconfig -a || code=$?
printf '\\n## routes\\n'
ip route show table all 2>/dev/null || route -n || code=$?
printf '\\n## dns\\n'
grep -E '^[[:space:]]*(nameserver|search|domain|options)[[:space:]]' /etc/resolv.conf 2>/dev/null
exit $code`;

export const portListTool = fixedQuestion(
  'ssh_port_list',
  '获取 Linux 主机监听中的 TCP/UDP 端口及关联进程。命令固定且只读。',
  'network.ports',
  SSH_PORT_LIST_COMMAND,
);

export const networkStatusTool = fixedQuestion(
  'ssh_network_status',
  '获取 Linux 主机的网络地址、路由和 DNS 配置摘要。命令固定且只读。',
  'network.status',
  SSH_NETWORK_STATUS_COMMAND,
);

const MAX_HOST_CHARS = 253;
const MAX_PATH_CHARS = 1024;
const MAX_PORT = 65_535;
const MAX_TIMEOUT_SECONDS = 15;
/**
 * The first and last characters must be letters or digits, so a host can't begin with a dash and
 * be read as an option by `getent`. Colons are allowed in between for IPv6 addresses.
 */
const HOST_NAME = /^[a-z\d](?:[a-z\d.:-]*[a-z\d])?$/i;

export const networkProbeTool = serverTool({
  definition: {
    name: 'ssh_network_probe',
    description: '从绑定的 Linux 主机执行有界 DNS、TCP 或 HTTP(S) 连通性探测，不返回 HTTP 响应正文。',
    parameters: schemaOf(
      {
        mode: { type: 'string', enum: ['dns', 'tcp', 'http'] },
        host: { type: 'string', minLength: 1, maxLength: MAX_HOST_CHARS },
        port: { type: 'integer', minimum: 1, maximum: MAX_PORT },
        scheme: { type: 'string', enum: ['http', 'https'] },
        path: { type: 'string', maxLength: MAX_PATH_CHARS },
        timeoutSeconds: { type: 'integer', minimum: 1, maximum: MAX_TIMEOUT_SECONDS },
      },
      ['mode', 'host'],
    ),
  },
  paths: { path: 'no file' },
  version: '1.0.0',
  risk: 'controlled',
  approvalScopes: ['once', 'call_signature'],
  timeoutMs: 25_000,
  capability: 'network.probe',
  // Builds the command just for its checks, so that bad arguments are refused here without running
  // anything.
  async look(_context, args) {
    buildNetworkProbeCommand(args);
    return undefined;
  },
  async execute(context, args) {
    // `probe` holds the checked values with their defaults filled in, so the result tells what was
    // really probed.
    const { command, ...probe } = buildNetworkProbeCommand(args);
    // The limits must stay in this order: a probe ends itself after at most 15 seconds, this call
    // after 20 and the tool after 25. Otherwise the script could be cut off before it gives its
    // reason.
    const limits = { timeoutMs: 20_000, maxOutputChars: 16_384 };
    return commandResult(await executeAgentCommand(context, command, limits), probe);
  },
});

export function buildNetworkProbeCommand(input: Record<string, unknown>) {
  const { mode } = input;
  if (mode !== 'dns' && mode !== 'tcp' && mode !== 'http') throw new Refusal(say('AGENT_PROBE_KIND'));
  const host = requireHost(input.host);
  const timeoutSeconds = integerWithin(input.timeoutSeconds, 5, 1, MAX_TIMEOUT_SECONDS, 'timeoutSeconds');
  // The start of the DNS and TCP commands. `timeout` ends with 124 when the time is up, which
  // `silent` turns into a reason; curl has its own limit instead.
  const start = `export LC_ALL=C; host=${shellWord(host)}; timeout ${timeoutSeconds}`;
  // If the time is up, nothing has said so, and the script gives the reason.
  const silent = `[ $code != 124 ] || ${giveUp(124, 'AGENT_PROBE_SILENT')}
exit $code`;
  // Port and path are not read for this mode, so wrong ones are no reason to refuse. `getent` ends
  // with 2 if it finds no address.
  if (mode === 'dns') {
    const command = `${start} getent ahosts "$host"
code=$?
[ $code != 2 ] || ${giveUp(2, 'AGENT_PROBE_NO_ADDRESS')}
${silent}`;
    return { mode, host, timeoutSeconds, command };
  }

  // For HTTP a missing port follows from the page's scheme, such as 80 for http. For TCP the
  // default is NaN, which is out of range, so a missing port is refused.
  const port = integerWithin(
    input.port,
    mode === 'http' ? probedPage(input).port : Number.NaN,
    1,
    MAX_PORT,
    'port',
  );
  if (mode === 'tcp') {
    // Host and port reach the inner bash as `$1` and `$2`, not as part of its script; the second
    // `bash` fills `$0`. Opening the connection is the whole test, and nothing is sent.
    const command = `${start} bash -c 'exec 3<>/dev/tcp/$1/$2' bash "$host" ${port}
code=$?
${silent}`;
    return { mode, host, port, timeoutSeconds, command };
  }

  const path = requireHttpPath(input.path);
  // Asked again with the checked values, so that the URL is made from the trimmed host and the
  // final port.
  const { scheme, url } = probedPage({ ...input, host, port, path });
  // Exactly one request is sent: the settings of the account are ignored, and brackets in a path don't stand
  // for many addresses.
  const options = `--disable --globoff --silent --show-error --output /dev/null --max-time ${timeoutSeconds} --max-redirs 0`;
  // `String.raw` leaves `\n` as two characters, which curl itself turns into line breaks.
  const answer = String.raw`'http_code=%{http_code}\nremote_ip=%{remote_ip}\ntime_total=%{time_total}\n'`;
  // There is no `--fail`, so an HTTP status such as 500 is still a success: the server was
  // reached.
  const command = `export LC_ALL=C; curl ${options} --write-out ${answer} -- ${shellWord(url)}`;
  return { mode, host, port, scheme, path, timeoutSeconds, command };
}

/**
 * ` Example.COM ` becomes `example.com`. `a..b` fits the pattern, so the empty part between the
 * dots needs its own check.
 */
function requireHost(value: unknown): string {
  const host = trimmedText(value).toLowerCase();
  if (host.length > MAX_HOST_CHARS || !HOST_NAME.test(host) || host.includes('..'))
    throw new Refusal(say('AGENT_PROBE_HOST'));
  return host;
}

/**
 * A path that is no string becomes `/`, but an empty string is refused, as it lacks the leading
 * slash.
 */
function requireHttpPath(value: unknown): string {
  const path = typeof value === 'string' ? value : '/';
  if (!/^\/[^\0\r\n]*$/.test(path) || path.length > MAX_PATH_CHARS)
    throw new Refusal(say('AGENT_PROBE_PATH'));
  return path;
}
