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

/** The window offers nothing that a browser offers, and shows no frame of the browser's own. */
const PREFERENCES = {
  browser: { custom_chrome_frame: false, enable_spellchecking: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  background_mode: { enabled: false },
  performance_tuning: { high_efficiency_mode: { state: 0 }, battery_saver_mode: { state: 0 } },
};

/** Without a toolbar the browser's note about a download hangs half outside the window. */
const NO_NOTES = { download_bubble: { partial_view_enabled: false } };

/** A site without TLS is shown as it is: asked for one with TLS, our proxy would say yes whether or not it is there. */
const AS_ADDRESSED = {
  https_upgrades: { policy: { upgrades_enabled: false } },
  https_first_mode_incognito_enabled: false,
};

/** Begins the names of the folders that views stand in. */
const VIEW = 'view-';

/** How long a browser gets to end after the program that it belonged to. */
const LEAVING_MS = 3000;

export async function prepareProfile(profile: string): Promise<void> {
  mkdirSync(join(profile, 'Default'), { recursive: true });
  await release(profile);
  tidyProfile(profile);
  // One that has been used keeps what the browser has added.
  if (isPrepared(profile)) return;
  try {
    // It may be somebody else's, who has started the program as root.
    rmSync(preferencesOf(profile), { force: true });
    writeFileSync(preferencesOf(profile), JSON.stringify(PREFERENCES));
  } catch (error) {
    // On a full disk the browser has its own for this run.
    if (!isDiskFull(error)) throw error;
  }
}

/** False for a profile that was begun on a full disk, for as long as nobody has mended it. */
export function isPrepared(profile: string): boolean {
  try {
    return JSON.parse(readFileSync(preferencesOf(profile), 'utf8')).translate.enabled === false;
  } catch {
    return false;
  }
}

const preferencesOf = (profile: string) => join(profile, 'Default', 'Preferences');

/** Takes away what earlier runs have left. The store of a view ends with it; its folder holds the settings. */
export function tidyProfile(profile: string): void {
  for (const name of readdirSync(profile)) {
    if ([VIEW, EARLY].some((start) => name.startsWith(start)))
      rmSync(join(profile, name), { recursive: true, force: true });
  }
}

/** Gives the folder of a view, whose pages reach nothing but this proxy. Without its settings they would pass by it. */
export function prepareViewFolder(profile: string, number: number, proxyPort: number): string {
  const folder = `${VIEW}${number}`;
  const proxy = { mode: 'fixed_servers', server: `127.0.0.1:${proxyPort}`, bypass_list: '<-loopback>' };
  mkdirSync(join(profile, folder), { recursive: true });
  // Calls between browsers would go past the proxy, to this machine too.
  const webrtc = { ip_handling_policy: 'disable_non_proxied_udp' };
  const preferences = join(profile, folder, 'Preferences');
  // An earlier view of this run had the same.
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
 * A browser that still holds the profile would take the new window over and leave us without one.
 * Only one program at a time has this data folder, so such a browser has outlived a killed one.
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

/** The lock names its holder as "host-pid"; after a crash that pid may be anybody's by now. */
function holder(profile: string): number | null {
  try {
    const pid = Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1));
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profile) ? pid : null;
  } catch {
    return null;
  }
}
