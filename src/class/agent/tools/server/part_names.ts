/**
 * Scripts look for their modules by name, and beside themselves first: a new `json.py` is run by the next
 * script there that reads JSON, and a new `config.js` is read in place of `config.json`. So a new file can
 * change what a script does without changing the script.
 */
import { posix } from 'node:path';
import { shellWord } from '../../../server/shell_word';
import { heldBack } from '../../policy/programs';
import { isServed } from '../../policy/published_files';
import { AgentToolCallStore } from '../../records/tool_call_store';
import type { AgentToolContext } from '../tool';
import { lookOnServer } from './server_tool';

const TAKEN = 64;

/**
 * Ends with `TAKEN` if there is a module of this name already. `test.py` is allowed: the module `test` of
 * Python itself is used by nobody else.
 */
const lookScript = (path: string) => `path=${shellWord(path)}
folder=\${path%/*}
name=\${path##*/}
case $name in
test.py) exit ;;
__init__.py) name=\${folder##*/}.py; folder=\${folder%/*} ;;
esac
part=\${name%.*}
case $name in
*.py) set -- "$folder/$part.py" "$folder/$part/__init__.py"
for place in /usr/lib*/python3* /usr/local/lib*/python3* "$folder"/*/lib/python3* "$folder"/.*/lib/python3*; do
set -- "$@" "$place/$part" "$place/$part.py" "$place/lib-dynload/$part".* "$place"/*-packages/"$part" "$place"/*-packages/"$part.py"
done ;;
*) set -- "$folder/$part.json" "$folder/$part"/index.* ;;
esac
for one; do [ ! -e "$one" ] || [ "$one" = "$path" ] || exit ${TAKEN}; done`;

/**
 * Refuses a new file, or a folder that comes from `source`, that would take the place of a module. Only for
 * calls that nobody was asked about. Modules that this login can't see don't count, as scripts there wouldn't
 * find them either.
 */
export async function refuseNameOfPart(
  context: AgentToolContext,
  path: string,
  source?: string,
): Promise<void> {
  const isFile = /\.(py|[cm]?js)$/.test(path);
  const mayBeFolder = source !== undefined && posix.extname(path) === '';
  if (!(isFile || mayBeFolder) || isServed(path)) return;
  // `__init__.py` stands for its folder, which is what scripts find by name.
  const part = path.replace(/\/__init__\.py$/, '');
  if (new AgentToolCallStore().isDraft(context.runId, context.targetRef, part)) return;
  const script = isFile
    ? lookScript(path)
    : `[ -e ${shellWord(`${source}/__init__.py`)} ] || exit 0\n${lookScript(`${path}/__init__.py`)}`;
  const { exitCode } = await lookOnServer(context, script);
  if (exitCode === TAKEN) throw heldBack('AGENT_IS_SCRIPT');
}
