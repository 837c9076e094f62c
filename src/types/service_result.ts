/** The answer of a service to a call from the page. */
export type ServiceResult<T = null> = ServiceSuccess<T> | ServiceFailure;

export interface ServiceSuccess<T> {
  ok: true;
  data: T;
}

export interface ServiceFailure {
  ok: false;
  /** A message for the person at the screen. */
  error: string;
  /** A stable identifier for the error; missing when the operation gives none. */
  code?: string | number;
  /** The file that caused the error, when the call was about several. */
  file?: string;
}

/** The code of a call that got no answer. The operation may have been carried out all the same. */
export const NO_ANSWER = 'NO_ANSWER';

/**
 * The code of a call that ended because the person chose no file. That is no failure, so no message is shown.
 */
export const NOTHING_CHOSEN = 'NOTHING_CHOSEN';

/** The code of a call that was ended when it had changed a part of what it was to change. */
export const PARTLY_DONE = 'PARTLY_DONE';
