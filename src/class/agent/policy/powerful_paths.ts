/** Files that run by themselves, or let somebody in: who changes them runs a command, only later. */
import { isWithin, pathKey } from './own_folders';

const FOLDERS = [
  // What runs at a time, at a start or at a login.
  ...[
    '/etc/crontab',
    '/etc/anacrontab',
    '/etc/cron.d',
    '/etc/cron.hourly',
    '/etc/cron.daily',
    '/etc/cron.weekly',
  ],
  ...[
    '/etc/cron.monthly',
    '/var/spool/cron',
    '/var/spool/at',
    '/etc/systemd',
    '/lib/systemd',
    '/usr/lib/systemd',
  ],
  ...['/run/systemd', '/usr/local/lib/systemd', '/etc/init.d', '/etc/rc.d', '/etc/rc.local', '/etc/inittab'],
  ...[
    '/etc/xdg/autostart',
    '/etc/udev',
    '/library/launchagents',
    '/library/launchdaemons',
    '/library/startupitems',
  ],
  ...[
    '/etc/profile',
    '/etc/profile.d',
    '/etc/bash.bashrc',
    '/etc/bashrc',
    '/etc/zsh',
    '/etc/zshrc',
    '/etc/zprofile',
  ],
  ...[
    '/etc/zshenv',
    '/etc/fish',
    '/etc/csh.cshrc',
    '/etc/csh.login',
    '/etc/environment',
    '/etc/ld.so.preload',
  ],
  ...['/etc/ld.so.conf', '/etc/ld.so.conf.d', '/bin', '/sbin', '/usr/bin', '/usr/sbin', '/usr/local/bin'],
  '/usr/local/sbin',
  // Who may come in, and as whom.
  ...[
    '/etc/pam.d',
    '/etc/pam.conf',
    '/etc/security',
    '/etc/sudoers',
    '/etc/sudoers.d',
    '/etc/doas.conf',
    '/etc/ssh',
  ],
  ...['/etc/passwd', '/etc/shadow', '/etc/group', '/etc/gshadow', '/etc/polkit-1', '/etc/nsswitch.conf'],
];

/** Of one person, on this machine or elsewhere. */
const OWN_PLACES = [
  /\/library\/launchagents(\/|$)/,
  /\/start menu\/programs\/startup(\/|$)/,
  /\/(windows)?powershell\/[^/]*profile\.ps1$/,
];

/** Homes hold many of them. */
const HOMES = /^\/(root|(home|users)(\/[^/]+)?)$|^[a-z]:(\/users(\/[^/]+)?)?$/;

/** A part that begins with a dot (`.bashrc`, `.ssh`, `.git`) is read by the programs of a login, not by people. */
export function runsOrLetsIn(path: string): boolean {
  const key = pathKey(path);
  return (
    key.includes('/.') ||
    FOLDERS.some((folder) => isWithin(key, folder)) ||
    OWN_PLACES.some((place) => place.test(key))
  );
}

/** Whether such files lie below. */
export function holdsPowerfulFiles(path: string): boolean {
  const key = pathKey(path);
  return HOMES.test(key) || FOLDERS.some((folder) => isWithin(folder, key));
}
