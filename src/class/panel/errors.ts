import { CodedError } from '../../common/errors';
import type { PanelErrorCode } from '../../types/panel';

/** A panel couldn't be asked, or has refused. The message can be shown to the person. */
export class PanelRequestError extends CodedError<PanelErrorCode> {
  constructor(message: string, code: PanelErrorCode = 'PANEL_REQUEST_FAILED') {
    super(message, code);
  }
}
