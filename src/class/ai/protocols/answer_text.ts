/**
 * Parses an answer that should be JSON. It may be a web page instead: people enter the address of one, and
 * gateways show theirs.
 */
import { messageOf } from '../../../common/errors';
import { say } from '../../../common/say';
import { AiAdapterError } from './adapter_error';

const MOST_PREVIEW_CHARACTERS = 300;

/** The service whose address a person should have entered. */
export interface Endpoint {
  vendor: string;
  name: string;
  example: string;
}

export function parseAnswerText(text: string, url: string, endpoint: Endpoint): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    const preview = text.trim().replace(/\s+/g, ' ').slice(0, MOST_PREVIEW_CHARACTERS);
    if (/^<(!doctype html|html[\s>])/i.test(preview))
      throw htmlAnswer(endpoint, { url, preview, reason: 'html_body' });
    throw new AiAdapterError({
      status: 502,
      code: 'invalid_api_response',
      type: 'provider_error',
      message: say('AI_ANSWER_UNREADABLE', {
        vendor: endpoint.vendor,
        name: endpoint.name,
        reason: messageOf(error),
      }),
      raw: { url, preview },
    });
  }
}

/**
 * The error for a web page. It counts as a gateway's failure, which often passes, since such pages look the
 * same as those of a wrong address.
 */
export const htmlAnswer = ({ name, example }: Endpoint, raw: Record<string, unknown>) =>
  new AiAdapterError({
    status: 502,
    code: 'invalid_api_endpoint',
    type: 'config_error',
    message: say('AI_ANSWER_IS_WEB_PAGE', { name, example }),
    raw,
  });
