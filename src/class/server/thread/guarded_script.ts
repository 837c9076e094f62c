import { shellWord } from '../shell_word';

/** Whatever is asked to end may clean up behind itself for five seconds. */
export const ASK_LIMIT_MS = 5000;

/**
 * Ends the shell $top with all that has come of it, also what has a process group of its own, as `timeout` gives its
 * command. Each of them stands still when it is asked to end, or a shell would go on with its next line. The shell itself
 * stands still until the others have gone: its end is the sign that nothing is left. Who only passes on what a command
 * prints is left alone, and ends when nobody prints any more. `sudo` stands still with its shell, and has to go on to end.
 */
const END_ALL = `read -r self rest </proc/self/stat
aside=" $self $readers " left= known= all=
hold() {
family=" $top $left"
until [ "$family" = "$known" ]; do
known=$family
for stat in /proc/[0-9]*/stat; do
read -r line <"$stat" || continue
set -- \${line%% *} \${line##*) }
case $family in
*" $1 "*) ;;
*" $3 "* | *" $5 "*)
case $aside in
*" $1 "* | *" $3 "*) ;;
*) kill -STOP "$1"; family="$family$1 " all="$all$1/\${21} " ;;
esac ;;
esac
done
done
}
kill -STOP $top
hold
asked=\${family#" $top "}
[ -z "$asked" ] || { kill -TERM $asked; kill -CONT $asked; }
tries=${ASK_LIMIT_MS / 100}
while :; do
left=
for one in $all; do
read -r line <"/proc/\${one%/*}/stat" || continue
set -- \${line%% *} \${line##*) }
[ "$2" = Z ] || [ "\${21}" != "\${one#*/}" ] || left="$left$1 "
done
[ -n "$left" ] && [ $tries -gt 0 ] || break
tries=$((tries - 1))
sleep 0.1 || { sleep 1; tries=$((tries - 9)); }
done
[ -z "$left" ] || kill -STOP $left
hold
kill -KILL $family
kill -CONT $above`;

/** What is known of a process by its id, from its state on; nothing once it has ended. */
const lookAt = (pid: string) =>
  `{ read -r kv_stat <"/proc/${pid}/stat" || kv_stat=; } 2>/dev/null; set -- \${kv_stat##*) }`;

/** The mark, and by what the shell is found again: ids are given anew. */
const tellShell = (mark: string) => `${lookAt('$$')}
printf '%s %s/%s\\n' ${mark} $$ "\${20}"
set --`;

const foundAgain = (shell: string) => {
  const [pid = '', started = ''] = shell.split('/').map((part) => part.replace(/\D/g, ''));
  return `${lookAt(pid)}
[ "$1" != Z ] && [ "\${20}" = '${started}' ]`;
};

/** Waits for the end of the shell that was told, and succeeds when it is still at work after so many seconds. */
export const untilOverScript = (shell: string, seconds: number) => `tries=${seconds}
while ${foundAgain(shell)}; do
[ $tries -gt 0 ] || exit 0
tries=$((tries - 1))
sleep 1
done
exit ${IS_OVER}`;
export const IS_OVER = 3;

export const endShellScript = (shell: string) => `${foundAgain(shell)} || exit 0
top=${Number.parseInt(shell, 10)} above=$2 readers=
(
${END_ALL}
) 2>/dev/null
true`;

/** Reads the scripts. */
export const shellFor = (asRoot = false) => (asRoot ? 'exec sudo -n -H sh' : 'exec sh');

/** The end of the connection's input means a stop, or a line that was cut. */
const AT_THE_END = 'read -r end';

const STOP_WORD = 'stop';
/** Has a lasting command killed. */
export const STOP_LINE = `${STOP_WORD}\n`;
/** Of a line that was cut nobody hears. */
const AT_THE_WORD = `read -r word; [ "$word" = ${STOP_WORD} ] || exit`;

const guard = (until: string) => `(
${until}
top=$$ above=$PPID
${END_ALL}
) <&3 >/dev/null 2>&1 &
guard=$!`;

const DISMISS_GUARD = '{ kill -KILL $guard; wait $guard; } 2>/dev/null';

/**
 * What `sh` is given to read, so that no other shell takes part and nothing of it stands in a list of processes. The
 * whole is one command: of half a script nothing is done. Its outputs begin with the line `mark`.
 */
export function guardedScript(script: string, mark: string, input?: string): string {
  // Some shells lose the input of the command where 3 is closed around it, not with it.
  return `{
${tellShell(mark)}
printf '%s\\n' ${mark} >&2
readers=
${guard(AT_THE_END)}
${withInput(script, input)} 3<&-
code=$?
${DISMISS_GUARD}
exit $code
} 3<&0
`;
}

/** Reads on when nobody takes what it passes on any more. */
const PASS_ON = '{ cat; cat >/dev/null; }';

/** The same for a script that nothing may cut in half: it doesn't even notice that its connection is lost. */
export function lastingScript(script: string, mark: string, input?: string): string {
  return `{
trap '' HUP
${tellShell(mark)}
printf '%s\\n' ${mark} >&2
{ code=$({ { { ${withInput(script, input)} 2>&4 3>&- 4>&- 5>&- 6>&-
echo $? >&3; } | ${PASS_ON} >&5; } 4>&1 | ${PASS_ON} >&6; } 3>&1); } 5>&1 6>&2
exit $code
}
`;
}

/**
 * The same for a command that goes on when its connection is lost, and is killed only at the word. Its exit code comes at
 * once, also when something in the background keeps its outputs; that can write to them as long as it lives.
 */
export const outlivingScript = (script: string, mark: string) => `{
trap '' HUP
${tellShell(mark)}
printf '%s\\n' ${mark} >&2
readers=
if pipes=$(mktemp -d 2>/dev/null) && mkfifo "$pipes/1" "$pipes/2" 2>/dev/null; then
${PASS_ON} <"$pipes/1" 3<&- &
readers=$!
${PASS_ON} <"$pipes/2" >&2 3<&- &
readers="$readers $!"
exec 4>"$pipes/1" 5>"$pipes/2"
else exec 4>&1 5>&2; fi
[ -z "$pipes" ] || rm -rf "$pipes"
${guard(AT_THE_WORD)}
(
${script}
) </dev/null >&4 2>&5 3<&- 4>&- 5>&-
code=$?
${DISMISS_GUARD}
exit $code
} 3<&0
`;

function withInput(script: string, input: string | undefined): string {
  if (input === undefined) return `(\n${script}\n) </dev/null`;
  return `printf %s ${shellWord(input)} 2>/dev/null | (\n${script}\n)`;
}
