/** How a session with an FTP server tells what has gone wrong. */
import { FTPError } from 'basic-ftp';
import { CodedError, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import type { PlainTextCode } from '../../rules/texts';

/** A server has refused, or the way to it is broken; in the server's own words. */
export class FtpRefusal extends Refusal {
  constructor(
    message: string,
    /** Of the server's reply, if it was one. */
    readonly code?: number,
  ) {
    super(message);
  }
}

/** The line carries nothing any more, or the server has ended it, and nothing was asked over it. */
export class GoneLine extends FtpRefusal {}

/** What a server's refusal means, which it says in its own language only. */
const REPLIES = new Map<number, PlainTextCode>([
  [451, 'FTP_SERVER_FAILED'],
  [452, 'DISK_FULL'],
  [530, 'FTP_LOGIN_REFUSED'],
  [550, 'FTP_NOT_DONE'],
  [552, 'DISK_FULL'],
  [553, 'FTP_NOT_DONE'],
]);

/** What a person reads of any failure of a session. Mistakes of the program stay what they are. */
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
  // So begins what is asked of a line that has ended before.
  return new FtpRefusal(reasonOf(error).replace(/^Client is closed because /, ''));
}

/** What servers that only take encrypted logins say to others, by whatever code. */
const NEEDS_ENCRYPTION = /\b(TLS|SSL|encryption|cleartext)\b/i;
/** So a server greets a client that has too many connections, or anybody while it is busy. */
const NO_ROOM = 421;

/** What a person reads when a login has failed. */
export function toLoginRefusal(error: unknown, isEncrypted: boolean): unknown {
  if (!(error instanceof FTPError)) return toRefusal(error);
  const { code, message } = error;
  const needsEncryption = !isEncrypted && NEEDS_ENCRYPTION.test(message);
  const text = needsEncryption ? 'FTP_ENCRYPTION_NEEDED' : code === NO_ROOM && 'FTP_SERVER_FULL';
  if (!text) return toRefusal(error);
  return new FtpRefusal(say('REASON_ABOUT', { reason: say(text), subject: message }), code);
}
