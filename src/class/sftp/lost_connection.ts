/**
 * A server notices late that a line was cut, and until then works on for it. So the server's process for each
 * connection is noted down, and the next connection ends that process with all that runs below it.
 */

import type { OpenServer } from '../server/open_server';
import { type NotedFile, noteBeside } from '../storage/files_beside';

/** Prints when the process $1 started: in ticks since the start of the system, and which start that was. */
const STARTED = `started() {
read -r line <"/proc/$1/stat" && read -r boot </proc/sys/kernel/random/boot_id && set -- \${line##*) } && echo "\${20} $boot"
}`;

/**
 * Ends the process `$process` and all below it, and waits for each that is ending: one that still lives could
 * write beside the next connection. Scripts that may not stop in the middle ignore this signal, which shows
 * in the lowest bit of `SigIgn`, and go on. The guard of a command, which hears of the end, too, may have
 * halted processes and then have ended itself: they take the signal only when they are continued.
 */
const HANG_UP = `family=" $process " known=
until [ "$family" = "$known" ]; do
known=$family
for stat in /proc/[0-9]*/stat; do
read -r line <"$stat" || continue
set -- \${line%% *} \${line##*) }
case $family in *" $1 "*) ;; *" $3 "*) family="$family$1 " ;; esac
done
done 2>/dev/null
kill -HUP $family 2>/dev/null
ends() {
while read -r name value rest; do
case $name$value in State:[ZX] | SigIgn:*[13579bdf]) return 1 ;; SigIgn:*) return 0 ;; esac
done <"/proc/$1/status"
return 1
}
for seconds in 0 0 0 0 0 0 0 0 0 0 1 1 1 1 1; do
kill -CONT $family
left=
for process in $family; do
ends $process && left=yes && break
done
[ "$left" ] || break
sleep $seconds
done 2>/dev/null`;

/** The commands of some logins never end. A transfer waits no longer than this for them. */
const LIMITS = { timeoutMs: 15_000 };

/**
 * Notes down the server's process for this connection. Gives undefined where commands don't run, or processes
 * can't be looked at.
 */
export async function noteConnection(server: OpenServer): Promise<NotedFile | undefined> {
  const said = await server.run(`${STARTED}\necho "$PPID $(started $PPID)"`, LIMITS).catch(() => '');
  const [, process, started] = /^(\d+) (\d+ \S+)$/.exec(said) ?? [];
  if (!process || !started) return undefined;
  return noteBeside(server.place, { kind: 'connection', path: `/proc/${process}`, started });
}

/**
 * Ends what a lost connection has left at work. Another process may have its number by now, so the time of
 * its start is compared.
 */
export async function endConnection(
  server: OpenServer,
  { path, started }: { path: string; started: string },
): Promise<void> {
  const process = path.slice('/proc/'.length);
  const isStill = `[ "$(started $process)" = "${started}" ]`;
  await server.run(`${STARTED}\nprocess=${process}\n${isStill} || exit 0\n${HANG_UP}`, LIMITS);
}
