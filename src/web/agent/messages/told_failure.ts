import { recordOf, textOf } from './run_steps';

/** Why a run has failed. */
interface ToldFailure {
  reason: string;
  /** In the words of the AI service that has refused it. */
  said: string;
  /** The service's whole answer and where it came from, for whoever looks after the service. */
  answer: string;
}

/** Longer texts are pages of a gateway, not sentences. */
const MAX_SENTENCE = 300;

/** What a service has answered is kept below the reason, with the address that was asked. */
export function readFailure(error: string): ToldFailure {
  const [reason = '', ...lines] = error.split('\n');
  const end = lines.findLastIndex((line) => line.startsWith('url: '));
  if (end < 0) return { reason: error, said: '', answer: '' };
  return { reason, said: sentenceIn(lines.slice(0, end).join('\n')), answer: lines.join('\n') };
}

function sentenceIn(body: string): string {
  try {
    const answer: unknown = JSON.parse(body);
    const { error = answer } = recordOf(answer);
    return textOf(error) || textOf(recordOf(error).message);
  } catch {
    return body.length > MAX_SENTENCE || body.includes('<') ? '' : body;
  }
}
