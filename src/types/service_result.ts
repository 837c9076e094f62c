/** What a service operation answers to the page. */
export type ServiceResult<T = null> = ServiceSuccess<T> | ServiceFailure;

export interface ServiceSuccess<T> {
  ok: true;
  data: T;
}

export interface ServiceFailure {
  ok: false;
  /** A message for the person at the screen. */
  error: string;
  /** A stable identifier; absent where the failing operation names none. */
  code?: string | number;
  /** Of several, the one that was the reason. */
  file?: string;
}

/** The code of a call that got no answer. It may have been carried out all the same. */
export const NO_ANSWER = 'NO_ANSWER';

/** The code of a call that ended because the person chose no file. Nothing has failed, and nothing is said of it. */
export const NOTHING_CHOSEN = 'NOTHING_CHOSEN';
