/** Files that run by themselves, or let somebody in. To change one is like running a command, only later. */
import { isWithin, pathKey } from './own_folders';

const FOLDERS = [
  // What runs at a time, at a start or at a login, or when something else happens.
  '/etc/crontab /etc/anacrontab /etc/cron.hourly /etc/cron.daily /etc/cron.weekly /etc/cron.monthly',
  '/var/spool/cron /var/spool/at /etc/rc.local /etc/inittab /etc/inetd.conf /etc/aliases /etc/logrotate.conf',
  '/etc/systemd /run/systemd /etc/udev /etc/supervisor /etc/supervisord.conf /etc/monit /etc/network /etc/dhcp',
  '/etc/networkmanager /etc/networkd-dispatcher /etc/ppp /etc/kernel /etc/initramfs-tools /etc/acpi /etc/apt',
  '/etc/letsencrypt/renewal /etc/letsencrypt/renewal-hooks /etc/fail2ban/action.d /etc/dpkg /etc/dnf /etc/yum',
  '/etc/yum.conf /etc/pacman.conf /etc/default /etc/sysconfig /etc/sysctl.conf /etc/needrestart /etc/skel',
  // A shell reads this file before each start and each check of the web server.
  '/etc/apache2/envvars',
  '/etc/xdg/autostart /library/launchagents /library/launchdaemons /library/startupitems /boot',
  '/etc/profile /etc/bash.bashrc /etc/bash.bash_logout /etc/bashrc /etc/zsh /etc/zshrc /etc/zprofile /etc/zshenv /etc/fish',
  '/etc/csh.cshrc /etc/csh.login /etc/environment /etc/inputrc /etc/vim /etc/gitconfig /etc/tmux.conf',
  // Settings of programs that start others as root, by a line in them or whatever lies there.
  '/etc/crontabs /etc/incron.conf /etc/init /etc/xinetd.conf /etc/monitrc /etc/rsyslog.conf /etc/syslog-ng',
  '/etc/postfix/master.cf /etc/samba /etc/openvpn /etc/snmp /etc/nagios /etc/icinga2 /etc/zabbix /etc/telegraf',
  '/etc/docker /etc/containerd /etc/containers /etc/kubernetes /etc/rancher /etc/libvirt /etc/lvm /etc/keepalived',
  '/etc/ansible /etc/puppet /etc/salt /etc/chef /etc/cloud /etc/mailcap /etc/crypttab /etc/x11',
  '/etc/wireguard /etc/ipsec.conf /etc/swanctl /etc/apcupsd /etc/nut /etc/smartd.conf /etc/request-key.conf /etc/netplan',
  // The system's programs and libraries, and what they load.
  '/lib /lib32 /lib64 /usr/lib /usr/lib32 /usr/lib64 /usr/local/lib /usr/local/lib64 /usr/libexec',
  '/etc/ssl/openssl.cnf /etc/pki/tls/openssl.cnf /etc/ld.so.preload /etc/ld.so.conf /etc/modules /etc/alternatives /var/lib/dpkg /var/lib/rpm /var/lib/apt',
  // What the kernel is told.
  '/proc /sys /dev',
  // Who may come in, and as whom.
  '/etc/pam.conf /etc/security /etc/sudoers /etc/doas.conf /etc/ssh /etc/passwd /etc/shadow /etc/group',
  '/etc/gshadow /etc/subuid /etc/subgid /etc/polkit-1 /etc/nsswitch.conf /etc/hosts.allow /etc/hosts.deny',
  '/etc/hosts.equiv /etc/exports /etc/nftables.conf /etc/iptables /etc/ufw /etc/firewalld /etc/selinux /etc/apparmor',
].flatMap((line) => line.split(' '));

const PLACES = [
  /\/pg_hba\.conf$/,
  // Folders named like `cron.d` hold parts of the system's own settings. Only these two belong to programs
  // that serve.
  /^\/etc\/(?!my\.cnf|php)[^/]+\.d(\/|$)/,
  // Folders in which programs are found by their names, also in somebody's home, or by the address of a page.
  /\/(s|cgi-)?bin(\/|$)/,
  // Packages put parts of programs here. Only the first pages of web servers are none.
  /^\/usr\/share\/(?!nginx|httpd|apache2)/,
  // Libraries that were installed for scripts.
  /\/(node_modules|(site|dist)-packages)(\/|$)/,
  /\/library\/launchagents(\/|$)/,
  /\/start menu\/programs\/startup(\/|$)/,
  /\/(windows)?powershell\/[^/]*profile\.ps1$/,
];

/**
 * Names that begin with a dot (`.bashrc`, `.ssh`, `.git`) are mostly read by the programs of a login, not by
 * people. The few exceptions belong to web sites, or are lists of files, versions and templates.
 */
const HIDDEN =
  /\/\.(?!(well-known|htaccess|gitkeep|editorconfig|\w+ignore|nvmrc|\w+-version|env\.(example|sample|template|dist))(\/|$))/;

/** Homes, which hold many such files. */
const HOMES = /^\/(root|(home|users)(\/[^/]+)?)$|^[a-z]:(\/users(\/[^/]+)?)?$/;

/**
 * The usual place of a path: BSD has the settings of added programs below `/usr/local`, and macOS has all
 * settings below `/private`.
 */
const placeOf = (path: string) => pathKey(path).replace(/^\/(usr\/local(?=\/etc(\/|$))|private(?=\/))/, '');

export function runsOrLetsIn(path: string): boolean {
  const key = placeOf(path);
  return (
    HIDDEN.test(key) ||
    FOLDERS.some((folder) => isWithin(key, folder)) ||
    PLACES.some((place) => place.test(key))
  );
}

/** Whether a folder holds files that run by themselves or let somebody in. */
export function holdsPowerfulFiles(path: string): boolean {
  const key = placeOf(path);
  return HOMES.test(key) || FOLDERS.some((folder) => isWithin(folder, key));
}
