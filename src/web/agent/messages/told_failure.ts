import { recordOf, textOf } from './run_steps';

/** The reason of a failed run, split into what the person reads first and the details. */
interface ToldFailure {
  reason: string;
  /** The AI service's own message; empty when it gave none. */
  said: string;
  /** The service's whole answer and the address that was asked, for the person who runs the service. */
  answer: string;
}

/** In characters. A longer answer is a gateway's error page and not a sentence. */
const MAX_SENTENCE = 300;

/** Reads a stored error. Its first line is the reason; the service's answer and the address follow. */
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
