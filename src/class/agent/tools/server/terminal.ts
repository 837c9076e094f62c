/** Tools that tell the model about a saved host, and run commands on it that no other tool covers. */

import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { FROM_DESCRIPTOR } from '../../../server/hidden_command';
import { shellWord } from '../../../server/shell_word';
import type { AgentCommandResult } from '../../resources/operations';
import { findingsOf } from '../findings';
import { schemaOf } from '../schema';
import type { AgentToolContext } from '../tool';
import { assertAsShown, findUnaskedChanges, onServers } from '../unasked_changes';
import { enterFolder } from './server_file';
import {
  executeAgentCommand,
  failureOf,
  outputResult,
  requireTarget,
  runningResult,
  serverTool,
} from './server_tool';

export const terminalContextTool = serverTool({
  definition: {
    name: 'terminal_get_context',
    description: '获取当前目标终端的脱敏连接信息。不会返回密码、密钥或代理凭证。',
    parameters: schemaOf({}),
  },
  paths: {},
  version: '1.1.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 5000,
  capability: 'resource.context',
  async execute(context) {
    const { executionRouter } = context;
    return {
      ok: true,
      data: await executionRouter.context(context, requireTarget(context), 'resource.context'),
    };
  },
});

const TERMINAL_EXEC_MAX_COMMAND_CHARS = 8192;
const TERMINAL_EXEC_MAX_REASON_CHARS = 500;
const TERMINAL_EXEC_MAX_CWD_CHARS = 1024;
const TERMINAL_EXEC_MIN_TIMEOUT_MS = 1000;
const TERMINAL_EXEC_MAX_TIMEOUT_MS = 120_000;
const TERMINAL_EXEC_MIN_OUTPUT_CHARS = 1024;
const TERMINAL_EXEC_MAX_OUTPUT_CHARS = 262_144;

export const terminalExecTool = serverTool({
  definition: {
    name: 'terminal_exec',
    description:
      '仅当专用工具无法完成任务时，在 Linux 主机上执行一条非交互命令（command 和 missingCapability 必填）。超过 timeoutMs 命令不会被终止，结果会给出编号；只传 waitFor 和该编号即可继续等待。不会自行结束的命令（如 tail -f）请用 timeout 限时。',
    parameters: schemaOf({
      command: {
        type: 'string',
        minLength: 1,
        maxLength: TERMINAL_EXEC_MAX_COMMAND_CHARS,
        description: '要执行的非交互命令',
      },
      missingCapability: {
        type: 'string',
        minLength: 1,
        maxLength: TERMINAL_EXEC_MAX_REASON_CHARS,
        description: '现有专用工具无法完成此操作的具体原因，展示在审批界面',
      },
      cwd: {
        type: 'string',
        maxLength: TERMINAL_EXEC_MAX_CWD_CHARS,
        description: '可选的规范绝对工作目录',
      },
      timeoutMs: {
        type: 'integer',
        minimum: TERMINAL_EXEC_MIN_TIMEOUT_MS,
        maximum: TERMINAL_EXEC_MAX_TIMEOUT_MS,
        description: '最长等待时间，默认 30000；命令在此之后继续运行',
      },
      maxOutputChars: {
        type: 'integer',
        minimum: TERMINAL_EXEC_MIN_OUTPUT_CHARS,
        maximum: TERMINAL_EXEC_MAX_OUTPUT_CHARS,
        description: 'stdout/stderr 字符上限，默认 65536；更长的输出保留首尾',
      },
      waitFor: { type: 'integer', minimum: 1, description: '仍在运行的命令的编号；此时不传 command' },
    }),
  },
  paths: {},
  version: '1.2.0',
  risk: 'destructive',
  riskOf({ waitFor, command }) {
    if (waitFor !== undefined) return 'read';
    return typeof command === 'string' && CONFIG_CHECK.test(command.trim()) ? 'controlled' : 'destructive';
  },
  approvalScopes: ['once'],
  // When this time is up the command is killed, so it includes a minute for the login.
  timeoutMs: TERMINAL_EXEC_MAX_TIMEOUT_MS + 60_000,
  capability: 'command.exec',
  async look(context, args) {
    const { command, cwd } = prepareTerminalExecInput(args);
    const mayTell = cwd !== undefined && context.mayTell(requireTarget(context));
    const failure = mayTell && failureOf(await executeAgentCommand(context, enterFolder(cwd)));
    if (failure) throw new Refusal(failure);
    return findUnaskedChanges(context.unaskedChanges, command, onServers(context));
  },
  async execute(context, args) {
    if (args.waitFor !== undefined) return waitForMore(context, args);
    const { maxOutputChars, ...input } = prepareTerminalExecInput(args);
    await assertAsShown(findingsOf(args) ?? {}, onServers(context));
    const { command, cwd, timeoutMs } = input;
    const limits = { timeoutMs, maxOutputChars, mayTakeLong: true };
    // The command isn't repeated in the result: the model knows it, and would pay for reading it again.
    return told(await executeAgentCommand(context, inOwnShell(command, cwd), limits), cwd ? { cwd } : {});
  },
});

/**
 * Commands that only have a program check its settings, as models do after each change. The tools that write
 * files run the same checks by themselves.
 */
const CONFIG_CHECK =
  /^(?:\/usr\/(?:local\/)?sbin\/)?(?:(?:nginx|openresty|sshd|httpd|apache2ctl|apachectl) -t|(?:apache2ctl|apachectl) configtest|visudo -c)(?: 2>&1)?$/;

function told(execution: AgentCommandResult, input: object): AgentToolResult {
  return execution.running
    ? runningResult(execution, input)
    : outputResult(execution, { ...input, execution });
}

async function waitForMore(
  context: AgentToolContext,
  { waitFor, timeoutMs, ...others }: Record<string, unknown>,
): Promise<AgentToolResult> {
  if (typeof waitFor !== 'number') throw new Refusal(say('AGENT_WAIT_NUMBER'));
  if (others.command !== undefined) throw new Refusal(say('AGENT_WAIT_ALONE'));
  const { executionRouter } = context;
  const limit = requireTimeout(timeoutMs);
  const execution = await executionRouter.waitFor(
    context,
    requireTarget(context),
    'command.exec',
    waitFor,
    limit,
  );
  return told(execution, { waitFor });
}

function requireTimeout(value: unknown = 30_000): number {
  const timeoutMs = Number(value);
  if (!isWithin(timeoutMs, TERMINAL_EXEC_MIN_TIMEOUT_MS, TERMINAL_EXEC_MAX_TIMEOUT_MS))
    throw new Refusal(
      say('AGENT_COMMAND_TIME', { min: TERMINAL_EXEC_MIN_TIMEOUT_MS, max: TERMINAL_EXEC_MAX_TIMEOUT_MS }),
    );
  return timeoutMs;
}

export function prepareTerminalExecInput(args: Record<string, unknown>) {
  const { command, cwd } = args;
  if (!isText(command, TERMINAL_EXEC_MAX_COMMAND_CHARS, /\0/))
    throw new Refusal(say('AGENT_COMMAND_INVALID'));
  const reason = typeof args.missingCapability === 'string' && args.missingCapability.trim();
  if (!isText(reason, TERMINAL_EXEC_MAX_REASON_CHARS, /[\0\r\n]/))
    throw new Refusal(say('AGENT_CAPABILITY_UNNAMED'));
  const maxOutputChars = Number(args.maxOutputChars ?? 65_536);
  const checked = {
    command,
    missingCapability: reason,
    ...(cwd !== undefined && { cwd: requireFolder(cwd) }),
  };
  const timeoutMs = requireTimeout(args.timeoutMs);
  if (!isWithin(maxOutputChars, TERMINAL_EXEC_MIN_OUTPUT_CHARS, TERMINAL_EXEC_MAX_OUTPUT_CHARS))
    throw new Refusal(say('AGENT_COMMAND_OUTPUT'));
  return { ...checked, timeoutMs, maxOutputChars };
}

function isText(value: unknown, maxChars: number, forbidden: RegExp): value is string {
  return typeof value === 'string' && value !== '' && value.length <= maxChars && !forbidden.test(value);
}

const isWithin = (value: number, min: number, max: number) =>
  Number.isInteger(value) && value >= min && value <= max;

function requireFolder(cwd: unknown): string {
  if (!isText(cwd, TERMINAL_EXEC_MAX_CWD_CHARS, /[\0\r\n]/) || !cwd.startsWith('/'))
    throw new Refusal(say('AGENT_CWD_NOT_ABSOLUTE'));
  const [, ...names] = cwd.split('/');
  if (cwd !== '/' && names.some((name) => name === '' || name === '.' || name === '..'))
    throw new Refusal(say('AGENT_CWD_NOT_PLAIN'));
  return cwd;
}

/**
 * Has the login's own shell read the command, as it does for a person. If that isn't a shell for which models
 * write, another one reads it: fish even reports success for a command that it can't read. The command comes
 * through a pipe, as many shells write a here-document to the disk, which may be full.
 */
const inOwnShell = (command: string, cwd: string | undefined) => `shell=$SHELL
case \${shell##*/} in
sh | ash | dash | *bash | *ksh* | zsh) ;;
*) shell=$(command -v bash || command -v sh) ;;
esac
${cwd === undefined ? '' : enterFolder(cwd)}
{ printf %s ${shellWord(command)} | { exec "$shell" -c ${shellWord(FROM_DESCRIPTOR)} 3<&0 <&4 4<&-; }; } 4<&0`;
