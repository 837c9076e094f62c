/*
 * Asks the server's shell where a command is, without running it. The name is checked and quoted,
 * and the exit code then tells a missing command from a found one.
 */
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { shellWord } from '../../../server/shell_word';
import { schemaOf } from '../schema';
import { answerOf, executeAgentCommand, serverTool } from './server_tool';

/**
 * The code that shells themselves use for a command they can't find.
 */
const NOT_FOUND = 127;

export const sshCommandLookupTool = serverTool({
  definition: {
    name: 'ssh_command_lookup',
    description: '查询命令是否可用以及解析到的路径，等价于受限的 command -v。',
    parameters: schemaOf({ command: { type: 'string', minLength: 1, maxLength: 128 } }, ['command']),
  },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 10_000,
  capability: 'command.lookup',
  async execute(context, args) {
    const { command, commandName } = buildCommandLookupCommand(args.command);
    const execution = await executeAgentCommand(context, command, { timeoutMs: 5000, maxOutputChars: 4096 });
    const found = execution.exitCode !== NOT_FOUND;
    // A missing command is a valid answer and no failure, so its exit code becomes 0 and `found`
    // tells the difference.
    return answerOf(found ? execution : { ...execution, exitCode: 0 }, (stdout) => ({
      command: commandName,
      found,
      resolved: found ? stdout.trim() : null,
    }));
  },
});

export function buildCommandLookupCommand(name: unknown) {
  // The first character must be a letter or digit, so no name can pass as an option, and a slash
  // is refused.
  if (typeof name !== 'string' || !/^[A-Za-z0-9][\w.+:-]{0,127}$/.test(name))
    throw new Refusal(say('AGENT_COMMAND_NAME_INVALID'));
  const command = `export LC_ALL=C
command -v ${shellWord(name)} 2>/dev/null || exit ${NOT_FOUND}`;
  return { commandName: name, command };
}
