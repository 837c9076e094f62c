/** Turns what goes wrong in a session with an FTP server into words for the person. */
import { FTPError } from 'basic-ftp';
import { CodedError, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import type { PlainTextCode } from '../../rules/texts';

/** A server has refused something, or the way to it is broken. The message holds the server's own words. */
export class FtpRefusal extends Refusal {
  constructor(
    message: string,
    /** The code of the server's reply, if there was one. */
    readonly code?: number,
  ) {
    super(message);
  }
}

/** The line carries nothing any more, or the server has ended it. The request hasn't been sent. */
export class GoneLine extends FtpRefusal {}

/**
 * What a server's refusals mean, by their codes. The server itself explains them in its own language only.
 */
const REPLIES = new Map<number, PlainTextCode>([
  [451, 'FTP_SERVER_FAILED'],
  [452, 'DISK_FULL'],
  [530, 'FTP_LOGIN_REFUSED'],
  [550, 'FTP_NOT_DONE'],
  [552, 'DISK_FULL'],
  [553, 'FTP_NOT_DONE'],
]);

/**
 * Gives the error that a person reads for a failure of a session. Mistakes of the program stay as they are.
 */
export function toRefusal(error: unknown): unknown {
  if (error instanceof FTPError) {
    const text = REPLIES.get(error.code);
    const { message } = error;
    return new FtpRefusal(
      text ? say('REASON_ABOUT', { reason: say(text), subject: message }) : message,
      error.code,
    );
  }
  const isMistake = [TypeError, ReferenceError, RangeError].some((Mistake) => error instanceof Mistake);
  if (error instanceof Refusal || error instanceof CodedError || isMistake) return error;
  // The library puts these words in front when something is asked of a line that has already ended.
  return new FtpRefusal(reasonOf(error).replace(/^Client is closed because /, ''));
}

/** Words in the replies of servers that take only encrypted logins. Their codes differ. */
const NEEDS_ENCRYPTION = /\b(TLS|SSL|encryption|cleartext)\b/i;
/**
 * The code with which a server greets a client that has too many connections, or everybody while it is busy.
 */
const NO_ROOM = 421;
/** Some servers refuse the login in place of the greeting, and only their words tell why. */
const HAS_NO_ROOM = /\bmaximum number\b/i;

/** Gives the error that a person reads when a login has failed. */
export function toLoginRefusal(error: unknown, isEncrypted: boolean): unknown {
  if (!(error instanceof FTPError)) return toRefusal(error);
  const { code, message } = error;
  const about = (text: PlainTextCode) => say('REASON_ABOUT', { reason: say(text), subject: message });
  if (!isEncrypted && NEEDS_ENCRYPTION.test(message))
    return new FtpRefusal(about('FTP_ENCRYPTION_NEEDED'), code);
  if (code === NO_ROOM || HAS_NO_ROOM.test(message)) return new FtpRefusal(about('FTP_SERVER_FULL'), NO_ROOM);
  return toRefusal(error);
}
