import { shellWord } from '../shell_word';

/** Processes that are asked to end may clean up behind themselves for five seconds. */
export const ASK_LIMIT_MS = 5000;

/**
 * Puts the time into $now, in tenths of a second. Pauses can't be counted in its place: a busy server may take longer to
 * start `sleep` than that sleeps. Only where there is no clock to read does $now grow by $1, the length of the pause.
 */
const TELL_TIME = `tell_time() {
read -r now rest </proc/uptime && now=\${now%?} && now=\${now%.*}\${now#*.} || now=$((now + $1))
}
tell_time 0`;

/**
 * Ends the shell $top with all processes that have come of it, also those with a process group of their own,
 * as `timeout` gives its command. Each of them is halted before it is asked to end, or a shell would go on
 * with its next line. The shell itself stays halted until the others have gone: its end is the sign that
 * nothing is left. The $readers, which only pass on what a command prints, are left alone, and end when
 * nobody prints any more. `sudo` halts together with its shell, and has to be continued so that it can end.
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
${TELL_TIME}
end=$((now + ${ASK_LIMIT_MS / 100}))
while :; do
left=
for one in $all; do
read -r line <"/proc/\${one%/*}/stat" || continue
set -- \${line%% *} \${line##*) }
[ "$2" = Z ] || [ "\${21}" != "\${one#*/}" ] || left="$left$1 "
done
[ -n "$left" ] && [ $now -lt $end ] || break
if sleep 0.1; then tell_time 1; else sleep 1; tell_time 10; fi
done
[ -z "$left" ] || kill -STOP $left
hold
kill -KILL $family
kill -CONT $above`;

/** Reads the fields of a process from its state on; none once it has ended. */
const lookAt = (pid: string) =>
  `{ read -r kv_stat <"/proc/${pid}/stat" || kv_stat=; } 2>/dev/null; set -- \${kv_stat##*) }`;

/**
 * Prints the mark, and the shell's id with its start time. The time tells the shell from a later process with
 * the same id.
 */
const tellShell = (mark: string) => `${lookAt('$$')}
printf '%s %s/%s\\n' ${mark} $$ "\${20}"
set --`;

const foundAgain = (shell: string) => {
  const [pid = '', started = ''] = shell.split('/').map((part) => part.replace(/\D/g, ''));
  return `${lookAt(pid)}
[ "$1" != Z ] && [ "\${20}" = '${started}' ]`;
};

/**
 * Waits for the end of a shell, and succeeds when it is still at work after so many seconds. `shell` is the
 * text that the shell has printed behind its mark.
 */
export const untilOverScript = (shell: string, seconds: number) => `${TELL_TIME}
end=$((now + ${seconds * 10}))
while ${foundAgain(shell)}; do
[ $now -lt $end ] || exit 0
sleep 1
tell_time 10
done
exit ${IS_OVER}`;
export const IS_OVER = 3;

export const endShellScript = (shell: string) => `${foundAgain(shell)} || exit 0
top=${Number.parseInt(shell, 10)} above=$2 readers=
(
${END_ALL}
) 2>/dev/null
true`;

/** Turns the arguments of `sh` into what begins a command as root. Servers on which root logs in often lack `sudo`. */
export const BECOME_ROOT = '[ "$(id -u)" = 0 ] && set -- || set -- sudo -n -H';

/** The command that starts the shell which reads these scripts. Any login shell can read this line. */
export const shellFor = (asRoot = false) =>
  asRoot ? `exec sh -c '${BECOME_ROOT}; exec "$@" sh'` : 'exec sh';

/** Waits for the end of the connection's input, which means a stop, or a line that was cut. */
const AT_THE_END = 'read -r end';

const STOP_WORD = 'stop';
/** The line that has a lasting command killed. */
export const STOP_LINE = `${STOP_WORD}\n`;
/**
 * Waits for the word. The end of the input without it means that the line was cut, and ends only the guard.
 */
const AT_THE_WORD = `read -r word; [ "$word" = ${STOP_WORD} ] || exit`;

const guard = (until: string) => `(
${until}
top=$$ above=$PPID
${END_ALL}
) <&3 >/dev/null 2>&1 &
guard=$!`;

const DISMISS_GUARD = '{ kill -KILL $guard; wait $guard; } 2>/dev/null';

/**
 * The text that `sh` reads as its input, so that no other shell takes part and nothing of it stands in a list
 * of processes. The whole is one command, so that nothing runs when only half of it arrives. Both outputs
 * begin with a line that holds `mark`.
 */
export function guardedScript(script: string, mark: string, input?: string): string {
  // Descriptor 3 is closed at the command itself: some shells lose the command's input where it is closed
  // around it.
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

/** Passes output on. When nobody takes it any more, the rest is still read, so that the command can go on. */
const PASS_ON = '{ cat; cat >/dev/null; }';

/**
 * Like `guardedScript`, for a script that nothing may cut in half: it doesn't even notice that its connection
 * is lost.
 */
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
 * Like `guardedScript`, for a command that goes on when its connection is lost, and is killed only at the
 * word. Its exit code comes at once, also when something in the background keeps its outputs; that process
 * can write to them as long as it lives.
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
