/**
 * FTP tells the times of files in UTC. Some servers tell them in their own zone instead, which shows as soon as a new
 * file is made there. The zone is kept by the server's place, for all its connections and for later starts.
 */
import { common } from '../../common/common';
import { sha256 } from '../../common/digest';

export const MINUTE_MS = 60_000;
/** The clocks of different places differ by whole multiples of this. */
export const ZONE_MINUTES = 15;

const pathOf = (place: string) => `ftpZones.${sha256(place)}`;

/** Gives the minutes by which the server's exact times run ahead of UTC. As long as nobody knows, that is 0. */
export const zoneOf = (place: string): number => common.deviceStore?.get(pathOf(place), 0) ?? 0;

/**
 * Learns the zone from the milliseconds by which a new file seems to come from the future. Gives what is left of them:
 * so much the server's clock is wrong.
 */
export function learnZone(place: string, ahead: number): number {
  const known = zoneOf(place);
  const isMoved = Math.abs(ahead / MINUTE_MS - known) >= ZONE_MINUTES;
  // A clock that is some minutes wrong must not move the zone back and forth.
  const zone = isMoved ? Math.round(ahead / MINUTE_MS / ZONE_MINUTES) * ZONE_MINUTES : known;
  if (isMoved) keep(place, zone);
  return ahead - zone * MINUTE_MS;
}

function keep(place: string, minutes: number): void {
  const { deviceStore } = common;
  deviceStore?.note(pathOf(place), minutes);
  try {
    deviceStore?.flush();
  } catch (error) {
    // No upload fails because this disk is full. The zone is written with the next change that finds room.
    console.warn(error);
  }
}
