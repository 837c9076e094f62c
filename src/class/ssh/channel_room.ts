import { messageOf } from '../../common/errors';

/** The server opens no further channel for this login, as the library says it. Nothing has begun then. */
export const hasNoRoom = (error: unknown): boolean => messageOf(error).includes('Channel open failure');

/** A server that allows few of them needs a moment to see that the last one is closed. */
export const ROOM_PAUSE_MS = 50;
export const ROOM_LIMIT_MS = 2000;
