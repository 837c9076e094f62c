/** What all tools that work on a Linux server by commands have in common. */

import { messageOf, Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import type { AgentResourceRef } from '../../../../types/agent_resource';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { isNotRun } from '../../../server/command';
import { NoRoot } from '../../resources/no_root';
import type { AgentCommand, AgentCommandResult } from '../../resources/operations';
import { schemaOf } from '../schema';
import type { AgentTool, AgentToolContext } from '../tool';
import { tellReasons } from './server_script';

type Reach = 'targetKinds' | 'requiredCapabilities' | 'executionAdapterIds';

interface ServerTool extends Omit<AgentTool, Reach> {
  capability: AgentCapability;
}

export const AS_ROOT = { type: 'boolean', description: '权限不足时以 root 执行（sudo -n）' };

const DENIED =
  /permission denied|operation not permitted|access denied|authentication (is )?required|are you root|must be root|superuser|AGENT_NO_ACCESS/i;

export function serverTool({ capability, ...tool }: ServerTool): AgentTool {
  const { definition } = tool;
  const { properties, ...schema } = definition.parameters as { properties: object };
  const withRoot = {
    ...definition,
    parameters: { ...schema, properties: { ...properties, asRoot: AS_ROOT } },
  };
  return {
    ...tool,
    definition: capability === 'resource.context' ? definition : withRoot,
    targetKinds: ['terminal'],
    requiredCapabilities: [capability],
    executionAdapterIds: ['remote-linux-ssh', 'remote-linux-sftp'],
  };
}

/** What it takes to run something on a server, whether a tool does it or the person. */
export type ServerCall = Omit<AgentToolContext, 'knowledgeRouter' | 'platformCapabilities' | 'boundTargets'>;

export function requireTarget({ targetRef }: Pick<AgentToolContext, 'targetRef'>): AgentResourceRef {
  if (!targetRef) throw new Refusal(say('AGENT_NO_TARGET'));
  return targetRef;
}

/**
 * Runs a script on the server of the call. `sh` reads it, so whatever comes from the model must go through
 * `shellWord`, or be a checked number or word. Fixed scripts begin with `export LC_ALL=C`.
 */
export async function executeAgentCommand(
  context: ServerCall,
  command: string,
  limits: Omit<AgentCommand, 'command'> = {},
): Promise<AgentCommandResult> {
  const [capability] = context.requiredCapabilities;
  if (!capability) throw new Error('A tool without a capability runs no commands');
  const asked = { command, ...limits };
  const execution = await context.executionRouter
    .command(context, requireTarget(context), capability, asked)
    .catch((error) => {
      const isForSudo = context.asRoot && isNotRun(error) && messageOf(error).includes('sudo: ');
      throw isForSudo ? new NoRoot(messageOf(error)) : error;
    });
  const isDenied = !context.asRoot && execution.exitCode !== 0 && DENIED.test(execution.stderr);
  const said = tellReasons(execution.stderr);
  return { ...execution, stderr: isDenied ? `${said.trimEnd()}\n${say('AGENT_ROOT_HINT')}\n` : said };
}

/** The same for a script that only looks at files, ahead of a call that needs another capability. */
export const lookOnServer = (
  context: AgentToolContext,
  script: string,
  limits: Omit<AgentCommand, 'command'> = {},
): Promise<AgentCommandResult> =>
  executeAgentCommand({ ...context, requiredCapabilities: ['file.stat'] }, script, {
    timeoutMs: 10_000,
    ...limits,
  });

/**
 * Runs a script before the person is asked, and gives what it prints. If it fails, so would the call: nobody
 * is asked, and the model hears the reason.
 */
export async function lookOrRefuse(
  context: AgentToolContext,
  script: string,
  timeoutMs = 10_000,
): Promise<string> {
  const execution = await executeAgentCommand(context, script, { timeoutMs });
  const failure = failureOf(execution);
  if (failure) throw new Refusal(failure);
  return execution.stdout;
}

export const waitCall = (running?: number): string => `terminal_exec {"waitFor": ${running}}`;

/** The result for a command that still runs when its time is up. */
export const runningResult = ({ running, ...execution }: AgentCommandResult, fields: object) => ({
  ok: true,
  data: {
    ...fields,
    status: 'running',
    running,
    next: say('AGENT_STILL_RUNNING', { call: waitCall(running) }),
    execution,
  },
});

/**
 * Why a script has failed; undefined if it hasn't. `find` and `du` end with 1 if there were places that they
 * couldn't enter: with `partWillDo`, what they have printed counts.
 */
export function failureOf(
  execution: AgentCommandResult,
  { partWillDo = false, ended = say('AGENT_COMMAND_ENDED') } = {},
): string | undefined {
  const { exitCode, stdout } = execution;
  const isDone = exitCode === 0 || (partWillDo && exitCode === 1 && stdout !== '');
  return isDone ? undefined : complaintOf(execution, ended);
}

export const complaintOf = (
  { exitCode, signal, stderr }: AgentCommandResult,
  ended = say('AGENT_COMMAND_ENDED'),
): string => stderr || `${ended}：${exitCode ?? signal}`;

/**
 * The result of a tool that gives the model the output of a command as it is, even if the command has failed.
 * Of a long output the two ends will do.
 */
export function commandResult(
  answer: AgentCommandResult,
  fields: object,
  { lineLimit, ...judgement }: Parameters<typeof failureOf>[1] & { lineLimit?: LineLimit | undefined } = {},
): AgentToolResult {
  const { execution, ...more } = lineLimit ? outputWithin(answer, lineLimit) : { execution: answer };
  const data = { ...fields, ...more, ...toldPart(execution, judgement), execution };
  return outputResult(execution, data, judgement);
}

export interface LineLimit {
  most: number;
  /** The lines of a log begin with the oldest, so the last ones are kept. */
  isLog?: boolean;
}

/**
 * Cuts a text to the allowed number of lines. The command was asked for one more, which tells whether there
 * are others.
 */
export function linesWithin(text: string, { most, isLog }: LineLimit) {
  const lines = text.split(/(?<=\n)/);
  const told = isLog ? lines.slice(-most) : lines.slice(0, most);
  return { text: told.join(''), hasMore: told.length < lines.length };
}

/** The same for the whole output of a command. */
function outputWithin(execution: AgentCommandResult, limit: LineLimit) {
  const { text: stdout, hasMore } = linesWithin(execution.stdout, limit);
  return { execution: { ...execution, stdout }, hasMore: hasMore || execution.truncated };
}

/** Tells the model if there were places that this login can't enter: they may hold what it looks for. */
const toldPart = ({ exitCode }: AgentCommandResult, { partWillDo }: Parameters<typeof failureOf>[1] = {}) =>
  partWillDo && exitCode === 1 && { incomplete: say('AGENT_PLACES_MISSING') };

/** The whole output stands in the result already. The error repeats only its last lines, which tell most. */
const MAX_ERROR_CHARS = 1000;

/** Gives `data`, with an error if the command has failed. */
export function outputResult(
  execution: AgentCommandResult,
  data: object = execution,
  judgement?: Parameters<typeof failureOf>[1],
): AgentToolResult {
  const error = failureOf(execution, judgement)?.slice(-MAX_ERROR_CHARS);
  return { ok: !error, data, ...(error && { error }) };
}

/**
 * The result of a tool that only reads: what `read` finds in the output, or an error with all that the server
 * has said.
 */
export function answerOf(
  execution: AgentCommandResult,
  read: (stdout: string) => object,
  judgement?: Parameters<typeof failureOf>[1],
): AgentToolResult {
  const error = failureOf(execution, judgement);
  if (error) return { ok: false, data: execution, error };
  if (execution.truncated) throw new Refusal(say('AGENT_ANSWER_TRUNCATED'));
  const { durationMs } = execution;
  const found = { ...read(execution.stdout), ...toldPart(execution, judgement) };
  return { ok: true, data: { ...found, execution: { durationMs } } };
}

/** A tool that runs the same command on each server and gives all that it prints. */
export const fixedQuestion = (
  name: string,
  description: string,
  capability: AgentCapability,
  command: string,
): AgentTool =>
  serverTool({
    definition: { name, description, parameters: schemaOf({}) },
    paths: {},
    version: '1.0.0',
    risk: 'read',
    parallelSafe: true,
    timeoutMs: 15_000,
    capability,
    async execute(context) {
      const limits = { timeoutMs: 10_000, maxOutputChars: 65_536 };
      return outputResult(await executeAgentCommand(context, command, limits));
    },
  });
