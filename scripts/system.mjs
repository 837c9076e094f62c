// What the program needs of the system beside Node: on Debian it is installed, elsewhere it is named.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** The program looks for a browser by the same list. */
const BROWSERS = JSON.parse(
  readFileSync(new URL('../src/shell/browser/linux_browsers.json', import.meta.url), 'utf8'),
);

/** Without the optional ones the program runs, and only what they are for is missing. */
const NEEDS = {
  compiler: {
    what: 'python3, make and a C++ compiler, for packages with native parts',
    packages: ['python3', 'make', 'g++'],
    isThere: () => ['python3', 'make', 'g++'].every(hasCommand),
  },
  browser: {
    what: 'a browser of the Chromium family, which draws the window',
    packages: ['chromium', 'chromium-sandbox'],
    isThere: () => BROWSERS.some(isUsableBrowser),
    // Its own Chromium is a snap.
    byHand: () => isUbuntu() && "Google Chrome, Microsoft Edge or Brave, from its maker's site",
  },
  fonts: {
    what: 'a Chinese font',
    optional: true,
    packages: ['fontconfig', 'fonts-noto-cjk'],
    isThere: () => spawnSync('fc-list', [':lang=zh']).stdout?.length > 0,
  },
  desktop: {
    what: 'the desktop tools that open links and bring a cloud login back',
    optional: true,
    packages: ['xdg-utils', 'desktop-file-utils'],
    isThere: () => ['xdg-open', 'xdg-mime', 'update-desktop-database'].every(hasCommand),
  },
  dialogs: {
    what: 'a program that shows dialogs',
    optional: true,
    packages: ['yad'],
    isThere: () => ['zenity', 'yad', 'kdialog'].some(hasCommand),
  },
  display: {
    what: 'a virtual screen, a window manager, a session bus and a hand on the mouse, for windows under test',
    packages: ['xvfb', 'openbox', 'dbus', 'xdotool', 'wmctrl', 'x11-utils', 'xclip', 'yad'],
    isThere: () =>
      ['Xvfb', 'openbox', 'dbus-daemon', 'xdotool', 'wmctrl', 'xprop', 'xclip', 'yad'].every(hasCommand),
  },
  servers: {
    what: 'an OpenSSH server and shells, for sessions under test',
    packages: ['openssh-server', 'openssl', 'procps', 'zsh'],
    isThere: () => existsSync('/usr/sbin/sshd') && ['ssh', 'openssl', 'ps', 'zsh'].every(hasCommand),
  },
  shells: {
    what: 'other shells, for servers under test that log people in with them',
    packages: ['fish', 'tcsh'],
    isThere: () => ['fish', 'tcsh'].every(hasCommand),
  },
  smallServers: {
    what: 'the commands that small servers have',
    packages: ['busybox'],
    isThere: () => hasCommand('busybox'),
  },
  ftp: {
    what: 'an FTP server, for sessions under test, and a client to measure against',
    packages: ['vsftpd', 'lftp', 'curl'],
    isThere: () => existsSync('/usr/sbin/vsftpd') && ['lftp', 'curl'].every(hasCommand),
  },
  memorySticks: {
    what: 'the file system of memory sticks, which refuses some names, for downloads under test',
    optional: true,
    packages: ['exfat-fuse', 'exfatprogs'],
    isThere: () => ['mount.exfat-fuse', 'mkfs.exfat'].every((name) => existsSync(`/usr/sbin/${name}`)),
  },
};

/** Each need is looked into once; a start must not wait for that again. */
const SETTLED = fileURLToPath(new URL('../dist/system', import.meta.url));

/**
 * Brings whatever is missing, saying what and why. Other systems than Linux come with their own
 * compiler and desktop, and the program itself asks for a browser there.
 */
export function requireSystem(names) {
  if (process.platform !== 'linux') return;
  const settled = existsSync(SETTLED) ? readFileSync(SETTLED, 'utf8').split('\n') : [];
  const open = names.filter((name) => !settled.includes(name));
  if (open.length === 0) return;
  const missing = open.map((name) => NEEDS[name]).filter((need) => !need.isThere());
  const byHand = missing.find((need) => need.byHand?.());
  if (byHand) {
    console.error(`Please install ${byHand.byHand()}: ${byHand.what}.`);
    process.exit(1);
  }
  if (missing.length > 0 && !install(missing) && missing.some((need) => !need.optional)) process.exit(1);
  mkdirSync(dirname(SETTLED), { recursive: true });
  writeFileSync(SETTLED, [...settled, ...open].join('\n'));
}

function install(missing) {
  const reasons = missing.map(({ what }) => `  - ${what}`).join('\n');
  const packages = missing.flatMap((need) => need.packages);
  const asRoot = process.getuid() === 0 ? [] : ['sudo'];
  if (!['apt-get', ...asRoot].every(hasCommand)) {
    console.error(`Please install (the names are Debian's): ${packages.join(' ')}\n${reasons}`);
    return false;
  }
  console.log(`Installing with apt-get: ${packages.join(' ')}\n${reasons}`);
  const apt = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-q'];
  for (const args of [['update'], ['install', '-y', '--no-install-recommends', ...packages]]) {
    const [command, ...rest] = [...apt, ...args];
    if (spawnSync(command, rest, { stdio: 'inherit' }).status !== 0) {
      console.error(`apt-get could not ${args[0]}; please install these packages by hand.`);
      return false;
    }
  }
  return true;
}

/** A snap can't write to hidden folders, and so not to our data. Some systems have a script that starts it. */
function isUsableBrowser(name) {
  const path = findCommand(name);
  if (!path || path.startsWith('/snap/')) return false;
  return statSync(path).size > 64 * 1024 || !readFileSync(path, 'utf8').includes('/snap/bin/');
}

function isUbuntu() {
  const file = '/etc/os-release';
  return existsSync(file) && /^ID=ubuntu$/m.test(readFileSync(file, 'utf8'));
}

const hasCommand = (name) => findCommand(name) !== undefined;

function findCommand(name) {
  const places = (process.env.PATH ?? '').split(delimiter).map((folder) => join(folder, name));
  return places.find((path) => {
    try {
      accessSync(path, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}
