// What the program needs of the system beside Node: on Debian it is installed, elsewhere it is named.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const BROWSERS = ['chromium', 'google-chrome', 'google-chrome-stable', 'microsoft-edge', 'brave-browser'];

const NEEDS = {
  compiler: {
    what: 'python3, make and a C++ compiler, for packages with native parts',
    packages: ['python3', 'make', 'g++'],
    isThere: () => ['python3', 'make', 'g++'].every(hasCommand),
  },
  browser: {
    what: 'a browser of the Chromium family, which draws the window',
    packages: ['chromium', 'chromium-sandbox'],
    isThere: () => BROWSERS.some(hasCommand),
  },
  fonts: {
    what: 'a Chinese font',
    packages: ['fontconfig', 'fonts-noto-cjk'],
    isThere: () => spawnSync('fc-list', [':lang=zh']).stdout?.length > 0,
  },
  desktop: {
    what: 'the desktop tools that open links and bring a cloud login back',
    packages: ['xdg-utils', 'desktop-file-utils'],
    isThere: () => ['xdg-open', 'xdg-mime', 'update-desktop-database'].every(hasCommand),
  },
  dialogs: {
    what: 'a program that shows dialogs',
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
    packages: ['openssh-server', 'zsh'],
    isThere: () => hasCommand('ssh') && existsSync('/usr/sbin/sshd') && hasCommand('zsh'),
  },
};

/** @typedef {keyof typeof NEEDS} Need */

/**
 * Brings whatever is missing, saying what and why; ends this process where that is up to the user.
 * Other systems come with their own compiler and desktop, and the program itself asks for a browser.
 * @param {Need[]} names
 */
export function requireSystem(names) {
  if (process.platform !== 'linux') return;
  const missing = names.map((name) => NEEDS[name]).filter((need) => !need.isThere());
  if (missing.length === 0) return;
  const reasons = missing.map(({ what }) => `  - ${what}`).join('\n');
  const packages = missing.flatMap((need) => need.packages);
  const asRoot = process.getuid() === 0 ? [] : ['sudo'];
  if (!hasCommand('apt-get') || !asRoot.every(hasCommand)) {
    console.error(`Please install (the names are Debian's): ${packages.join(' ')}\n${reasons}`);
    process.exit(1);
  }
  console.log(`Installing with apt-get: ${packages.join(' ')}\n${reasons}`);
  const apt = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-q'];
  for (const args of [['update'], ['install', '-y', '--no-install-recommends', ...packages]]) {
    const [command, ...rest] = [...apt, ...args];
    const { status } = spawnSync(command, rest, { stdio: 'inherit' });
    if (status === 0) continue;
    console.error(`apt-get ${args[0]} failed; without these packages the program cannot start.`);
    process.exit(1);
  }
}

function hasCommand(name) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, name), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}
