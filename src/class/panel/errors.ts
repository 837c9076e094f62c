import { CodedError } from '../../common/errors';
import type { PanelErrorCode } from '../../types/panel';

/** A panel could not be asked, or has refused; the message is fit to show. */
export class PanelRequestError extends CodedError<PanelErrorCode> {
  constructor(message: string, code: PanelErrorCode = 'PANEL_REQUEST_FAILED') {
    super(message, code);
  }
}
