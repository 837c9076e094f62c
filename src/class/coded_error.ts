/** A failure that the page tells from others by its code, not by its text. */
export class CodedError extends Error {
  constructor(
    message: string,
    readonly code: string | number,
  ) {
    super(message);
  }
}
