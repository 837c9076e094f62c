import { messageOf } from '../../common/errors';

/**
 * Tells by the library's message that the server opens no further channel for this login. The command or
 * shell has not begun then.
 */
export const hasNoRoom = (error: unknown): boolean => messageOf(error).includes('Channel open failure');

/** A server that allows few channels needs a moment to see that the last one is closed. */
export const ROOM_PAUSE_MS = 50;
export const ROOM_LIMIT_MS = 2000;
