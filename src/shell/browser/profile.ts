import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isDiskFull } from '../../common/errors';
import { EARLY, isStartedElsewhere } from './early_browser';

/** Settings that switch off the browser's own functions in the window, and its frame. */
const PREFERENCES = {
  browser: { custom_chrome_frame: false, enable_spellchecking: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  background_mode: { enabled: false },
  performance_tuning: { high_efficiency_mode: { state: 0 }, battery_saver_mode: { state: 0 } },
};

/**
 * Switches off the browser's message about a download. In a window without a toolbar, it would hang half
 * outside.
 */
const NO_NOTES = { download_bubble: { partial_view_enabled: false } };

/**
 * Stops the browser from trying HTTPS first for a site with HTTP. The program's proxy accepts every TLS
 * connection, whether or not the site has one.
 */
const AS_ADDRESSED = {
  https_upgrades: { policy: { upgrades_enabled: false } },
  https_first_mode_incognito_enabled: false,
};

/** Prefix of the profile folders for views. */
const VIEW = 'view-';

/** How long the browser of an earlier run may take to end by itself. */
const LEAVING_MS = 3000;

export async function prepareProfile(profile: string): Promise<void> {
  mkdirSync(join(profile, 'Default'), { recursive: true });
  await release(profile);
  tidyProfile(profile);
  // A profile that has been used keeps the settings that the browser has added.
  if (isPrepared(profile)) return;
  try {
    // The old file is removed first: if the program was once started as root, it belongs to root.
    rmSync(preferencesOf(profile), { force: true });
    writeFileSync(preferencesOf(profile), JSON.stringify(PREFERENCES));
  } catch (error) {
    // On a full disk, the browser runs with its default settings this time.
    if (!isDiskFull(error)) throw error;
  }
}

/**
 * Whether the profile has the program's settings. They are missing if the disk was full when it was created,
 * until a later start can write them.
 */
export function isPrepared(profile: string): boolean {
  try {
    return JSON.parse(readFileSync(preferencesOf(profile), 'utf8')).translate.enabled === false;
  } catch {
    return false;
  }
}

const preferencesOf = (profile: string) => join(profile, 'Default', 'Preferences');

/**
 * Removes what earlier runs have left: the folders of views, which hold only settings, and the files for an
 * early browser.
 */
export function tidyProfile(profile: string): void {
  for (const name of readdirSync(profile)) {
    if ([VIEW, EARLY].some((start) => name.startsWith(start)))
      rmSync(join(profile, name), { recursive: true, force: true });
  }
}

/**
 * Creates the profile folder for a view and returns its name. Its settings send all requests of the view's
 * pages through the proxy; without them, the pages would connect directly.
 */
export function prepareViewFolder(profile: string, number: number, proxyPort: number): string {
  const folder = `${VIEW}${number}`;
  const proxy = { mode: 'fixed_servers', server: `127.0.0.1:${proxyPort}`, bypass_list: '<-loopback>' };
  mkdirSync(join(profile, folder), { recursive: true });
  // Otherwise WebRTC connections would bypass the proxy, and could reach this machine, too.
  const webrtc = { ip_handling_policy: 'disable_non_proxied_udp' };
  const preferences = join(profile, folder, 'Preferences');
  // An earlier view of this run has written the same settings.
  if (existsSync(preferences)) return folder;
  try {
    writeFileSync(
      preferences,
      JSON.stringify({ ...PREFERENCES, ...AS_ADDRESSED, ...NO_NOTES, proxy, webrtc }),
    );
  } catch (error) {
    rmSync(preferences, { force: true });
    throw error;
  }
  return folder;
}

/**
 * Waits until no other browser uses the profile. Such a browser would open the new window itself, and this
 * program would have none. Only one program at a time has the data folder, so it must be left over from one
 * that was killed.
 */
async function release(profile: string): Promise<void> {
  const until = performance.now() + LEAVING_MS;
  while (isStartedElsewhere(profile) && performance.now() < until) await wait(20);
  for (let pid = holder(profile); pid !== null; pid = holder(profile)) {
    if (performance.now() > until) process.kill(pid, 'SIGKILL');
    await wait(20);
  }
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profile, name), { force: true });
  }
}

/**
 * The id of the process that holds the profile. The lock names it as "host-pid", but after a crash another
 * program may have the same id, so the command line is compared.
 */
function holder(profile: string): number | null {
  try {
    const pid = Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1));
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profile) ? pid : null;
  } catch {
    return null;
  }
}
