/** The packages of a server, whichever manager it has. */
import { Refusal } from '../../../common/errors';
import { shellWord } from '../../ssh/guarded_script';
import { giveUp } from './server_script';
import { executeAgentCommand, outputResult, serverTool } from './server_tool';

const SSH_PACKAGE_NAME_MAX_CHARS = 128;
/**
 * The first character must be a letter or digit, so a name can't be taken for an option. Blanks,
 * quotes and semicolons match nowhere: `libssl3:amd64` passes, `nginx; id` doesn't.
 */
const PACKAGE_NAME = /^[A-Za-z\d][\w+.:@-]*$/;
const NO_MANAGER = giveUp(69, 'supported package manager not found');

/**
 * Anything but a string becomes an empty name, which the pattern refuses. The length is counted
 * after trimming.
 */
export function validatePackageName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : '';
  if (name.length > SSH_PACKAGE_NAME_MAX_CHARS || !PACKAGE_NAME.test(name))
    throw new Refusal('软件包名称不合法');
  return name;
}

export const packageQueryTool = serverTool({
  definition: {
    name: 'ssh_package_query',
    description:
      '查询 Linux 主机上单个软件包的安装状态和版本，支持常见包管理器。不会安装、升级或删除软件包。',
    parameters: {
      type: 'object',
      properties: {
        name: {
          type: 'string',
          minLength: 1,
          maxLength: SSH_PACKAGE_NAME_MAX_CHARS,
          description: '软件包名称',
        },
      },
      required: ['name'],
      additionalProperties: false,
    },
  },
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 15_000,
  capability: 'package.query',
  async execute(context, args) {
    const { name, command } = buildPackageQueryCommand(args.name);
    // The command's limit of 10 seconds lies below the tool's 15, which leaves time to report a
    // command that hangs.
    const execution = await executeAgentCommand(context, command, {
      timeoutMs: 10_000,
      maxOutputChars: 65_536,
    });
    return outputResult(execution, { package: name, execution });
  },
});

/**
 * The first manager found answers, in the order dpkg, rpm, apk, pacman. Its name is printed before
 * the query, so the output shows who was asked even if the package is missing. In this template
 * `\\n` reaches the shell as `\n`, and `\${` keeps dpkg's own fields from being filled in by
 * TypeScript.
 */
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
