/** Tools for the Docker engine of a server: its state, its containers and its images. */
import { say } from '../../../../common/say';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import type { AgentCommand, AgentCommandResult } from '../../resources/operations';
import { schemaOf } from '../schema';
import type { AgentToolContext } from '../tool';
import { integerWithin } from './arguments';
import { filtered, giveUp } from './server_script';
import { commandResult, executeAgentCommand, type LineLimit, serverTool } from './server_tool';

/** The script ends with this code if there is no Docker client. The client itself never does. */
const NO_CLIENT = 69;

/**
 * The C locale keeps messages in English, which the patterns that judge stderr depend on.
 */
const DOCKER_REQUIRED = `export LC_ALL=C
command -v docker >/dev/null || ${giveUp(NO_CLIENT, 'AGENT_NO_DOCKER')}`;

/**
 * The way by which the Docker tools reach the server. It puts the check for a client before the
 * command, runs both as one script and reports whether the engine answered. Whatever a builder
 * returns beside `command`, such as `limit` or `container`, goes into the result's data, so the
 * caller sees the values that were really used.
 */
export async function executeDocker(
  context: AgentToolContext,
  { command, ...asked }: { command: string },
  limits: Omit<AgentCommand, 'command'>,
  lineLimit?: LineLimit,
): Promise<AgentToolResult> {
  const execution = await executeAgentCommand(context, `${DOCKER_REQUIRED}\n${command}`, limits);
  return commandResult(
    execution,
    { ...asked, available: isAvailable(execution) },
    { ended: say('AGENT_DOCKER_ENDED'), lineLimit },
  );
}

/**
 * Matched against stderr only when a command failed. "Cannot connect to the Docker daemon" fits,
 * while "Error response from daemon: No such container" doesn't, since that is an answer from a
 * running engine. A user who may not open the socket counts as having no engine.
 */
const NO_ENGINE = /docker daemon|error during connect|permission denied/i;

/** An engine that doesn't know a container is available all the same. */
const isAvailable = ({ exitCode, stderr }: AgentCommandResult): boolean =>
  exitCode === 0 || (exitCode !== null && exitCode !== NO_CLIENT && !NO_ENGINE.test(stderr));

/** The versions stand on two lines, so that the client's is printed even if the engine doesn't answer. */
const DOCKER_CONTEXT_COMMAND = `docker version --format 'client_version={{.Client.Version}}
server_version={{.Server.Version}}' || exit
printf 'server_os=%s\\n' "$(docker info --format '{{.OperatingSystem}}' 2>/dev/null)"
case $(docker info --format '{{json .SecurityOptions}}' 2>/dev/null) in
*rootless*) echo rootless=true ;;
*) echo rootless=false ;;
esac`;

export const dockerContextTool = serverTool({
  definition: {
    name: 'docker_get_context',
    description: '检测绑定 Linux 主机上的 Docker CLI、daemon、版本和运行模式。',
    parameters: schemaOf({}),
  },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 15_000,
  capability: 'container.context',
  // There are no arguments to report, so the data beside the output is just `available`.
  execute: (context) =>
    executeDocker(
      context,
      { command: DOCKER_CONTEXT_COMMAND },
      { timeoutMs: 10_000, maxOutputChars: 16_384 },
    ),
});

const MAX_ENTRIES = 300;
const LIST_LIMITS = { timeoutMs: 10_000, maxOutputChars: 65_536 };

/**
 * `limit` does two jobs: it is reported in the data and cuts the output. The command must
 * therefore fetch one line more than it.
 */
const list = (context: AgentToolContext, asked: { command: string; limit: number }) =>
  executeDocker(context, asked, LIST_LIMITS, { most: asked.limit });

export const dockerContainerListTool = serverTool({
  definition: {
    name: 'docker_container_list',
    description: '列出绑定 Linux 主机上的 Docker 容器，输出数量有界。',
    parameters: schemaOf({
      all: { type: 'boolean', description: '是否包含已停止容器，默认 true' },
      limit: { type: 'integer', minimum: 1, maximum: MAX_ENTRIES },
    }),
  },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 15_000,
  capability: 'container.list',
  execute: async (context, { all, limit }) => list(context, buildDockerContainerListCommand(all, limit)),
});

/**
 * Stopped containers are included unless the argument is exactly `false`. A missing limit becomes
 * 100, so `head -n 101` ends the list and a 101st line means that there are more. Each container
 * takes one line of JSON, which is why counting lines counts containers.
 */
export function buildDockerContainerListCommand(withStopped?: unknown, maxContainers?: unknown) {
  const all = withStopped !== false;
  const limit = integerWithin(maxContainers, 100, 1, MAX_ENTRIES, 'limit');
  const containers = `docker ps ${all ? '--all ' : ''}--no-trunc --format '{{json .}}'`;
  return { all, limit, command: filtered(containers, `head -n ${limit + 1}`) };
}

export const dockerImageListTool = serverTool({
  definition: {
    name: 'docker_image_list',
    description: '列出绑定 Linux 主机上的本地 Docker 镜像，输出数量有界。',
    parameters: schemaOf({ limit: { type: 'integer', minimum: 1, maximum: MAX_ENTRIES } }),
  },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 15_000,
  capability: 'container.image.list',
  execute: async (context, { limit }) => list(context, buildDockerImageListCommand(limit)),
});

/**
 * Follows the same rule as the list of containers: with a limit of 300, `head` passes 301 lines
 * and the last one only shows that images were left out. Full ids are printed because of
 * `--no-trunc`.
 */
export function buildDockerImageListCommand(maxImages?: unknown) {
  const limit = integerWithin(maxImages, 100, 1, MAX_ENTRIES, 'limit');
  return {
    limit,
    command: filtered(`docker image ls --no-trunc --format '{{json .}}'`, `head -n ${limit + 1}`),
  };
}
