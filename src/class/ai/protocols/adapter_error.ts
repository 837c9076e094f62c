import { CodedError } from '../../../common/errors';
import { say } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';
import { type NormalizedAiError, normalizeAiError } from '../provider_error';

export type AiAdapterErrorData = Omit<NormalizedAiError, 'providerMessage'> &
  Partial<Pick<NormalizedAiError, 'providerMessage'>>;

/** Why a model gave no answer. `status`, `code` and `type` say whether another try may help. */
export class AiAdapterError extends CodedError<string> {
  constructor(
    readonly data: AiAdapterErrorData,
    options?: ErrorOptions,
  ) {
    super(data.message, data.code, options);
  }
}

/** A setting is wrong: no other try would help. */
export const configError = (code: string, message: string, raw?: Record<string, unknown>, status = 0) =>
  new AiAdapterError({ status, code, type: 'config_error', message, raw });

/** The service has said that its answer stopped short: half a file or half a tool call is worse than none. */
export const incompleteResponse = (isTooLong: boolean, raw: Record<string, unknown>) =>
  new AiAdapterError({
    status: 0,
    code: 'incomplete_response',
    type: 'provider_error',
    message: isTooLong ? say('AI_OUTPUT_LIMIT') : say('AI_ANSWER_UNFINISHED'),
    raw,
  });

/** The answer broke off without its end; another try may bring it whole. */
export const incompleteStream = (raw: Record<string, unknown>) =>
  new AiAdapterError({
    status: 0,
    code: 'incomplete_stream',
    type: 'network_error',
    message: say('AI_STREAM_BROKEN'),
    raw,
  });

/** The service has sent an error in place of the rest. It can be any kind of refusal, even a rate limit. */
export function errorInStream(event: Record<string, unknown>): AiAdapterError {
  const { code } = isPlainRecord(event.error) ? event.error : event;
  const status = typeof code === 'number' && code >= 400 && code < 600 ? code : 0;
  const failure = normalizeAiError({ status, body: event });
  return new AiAdapterError({ ...failure, message: failure.providerMessage || failure.message });
}

/** The conversation has outgrown what the model takes. Services agree on no code for it. */
export const TOO_LONG_REQUEST =
  /context.?(length|window|size|limit)|prompt is too long|token count.*exceeds|input.?(length|token)|exceeded model token limit|request_too_large|prompt 超长|输入.*超过/i;

/** The model has written a call that its own service can't read; another answer may be better. */
export const MALFORMED_CALL =
  /malformed.?function|unexpected.?tool|tool_use_failed|pars\w+ (the )?(tool|function).?call/i;
