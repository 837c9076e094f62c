/**
 * Some programs can check whether they would start with their settings. Tools that change such settings or
 * restart the program have it check them first: if `sshd` no longer started, nobody could log in any more.
 */
import { shellWord } from '../../../server/shell_word';
import { filtered } from './server_script';

interface CheckedProgram {
  /** The files and folders of its settings, as shell patterns. */
  places: string;
  services: RegExp;
  check: string;
}

/**
 * `sshd` only runs if it is called by its full path and its folder in /run exists, which is missing while the
 * server is stopped.
 */
const CHECK_SSHD = `[ -d /run/sshd ] || mkdir -m 755 /run/sshd
"$(command -v sshd || echo sshd)" -t`;

const CHECK_APACHE = `if command -v apachectl >/dev/null; then apachectl configtest
elif command -v apache2ctl >/dev/null; then apache2ctl configtest
else { echo 'apachectl: not found' >&2; exit 127; }; fi`;

const PROGRAMS = {
  nginx: {
    places: '/etc/nginx /usr/local/nginx/conf /usr/local/openresty/nginx/conf /opt/nginx/conf',
    services: /^(nginx|openresty)$/,
    check: '"$(command -v nginx || command -v openresty || echo nginx)" -t',
  },
  apache: {
    places: '/etc/apache2 /etc/httpd /usr/local/apache2/conf',
    services: /^(apache2|httpd)(@.+)?$/,
    check: CHECK_APACHE,
  },
  sshd: {
    places: '/etc/ssh/sshd_config /etc/ssh/sshd_config.d',
    services: /^sshd?(@.*)?$/,
    check: CHECK_SSHD,
  },
  sudoers: { places: '/etc/sudoers /etc/sudoers.d', services: /^$/, check: 'visudo -c' },
  fstab: { places: '/etc/fstab', services: /^$/, check: 'findmnt --verify' },
} satisfies Record<string, CheckedProgram>;

/** The folders with the settings of web servers. */
export const SITE_SETTINGS = `${PROGRAMS.nginx.places} ${PROGRAMS.apache.places} /etc/caddy /etc/lighttpd`;

/** The programs that a model can name to check a file that none of them is known to read. */
export const VALIDATORS = ['none', 'nginx', 'apache', 'sshd'] as const;

const MAX_OUTPUT_BYTES = 12_000;

/** The PATH of an ordinary account often lacks the folders of programs for administrators. */
export const WITH_ADMIN_COMMANDS = 'PATH=$PATH:/usr/local/sbin:/usr/sbin:/sbin';

/**
 * The output is read to its end, even what isn't kept. Otherwise the check would be cut short, and its exit
 * code would say nothing.
 */
const checkOf = (name: string, { check }: CheckedProgram) =>
  `${name}) ${filtered(`exec 2>&1\n${check}`, `head -c ${MAX_OUTPUT_BYTES}; cat >/dev/null`)} ;;`;

/** Finds the path after any of the words that include a file, perhaps in quotes. */
const INCLUDED = String.raw`s/^[[:space:]]*[@#]\{0,1\}[Ii]nclude[A-Za-z]*[[:space:]]\{1,\}["']\{0,1\}\(\/[^"';]*\).*/\1/p`;

/**
 * Two shell functions. `check` has the program $1 check its settings. `reader_of` prints which program reads
 * the file $1, also if its settings include the file from elsewhere or hold a link to it.
 */
export const CONFIG_CHECKS = `check() (
case $1 in
${Object.entries(PROGRAMS)
  .map(([name, program]) => checkOf(name, program))
  .join('\n')}
esac
)
settings() {
printf '%s\\n' "$@"
for place in "$@"; do
[ -e "$place" ] || continue
find -L "$place" -type f
find -L "$place" -type f -exec sed -n "$included" {} +
done 2>/dev/null
}
reader_of() (
included=${shellWord(INCLUDED)}
printf '%s\\n' ${Object.entries(PROGRAMS)
  .map(([name, { places }]) => shellWord(`${name} ${places}`))
  .join(' ')} | while read -r name places; do
settings $places | { while read -r known; do
case $1 in $known | $known/*) exit 1 ;; esac
[ "$known" -ef "$1" ] && exit 1
done; exit 0; } || { echo "$name"; break; }
done
)`;

/** The program that a service runs, if it is one of those above. */
export function programOf(service: string): string | undefined {
  const name = service.replace(/\.(service|socket)$/, '');
  return Object.entries(PROGRAMS).find(([, { services }]) => services.test(name))?.[0];
}
