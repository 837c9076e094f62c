import { estimateTextTokens } from '../src/class/agent/loop/context_window';
import type { ModelQuestion } from '../test/peers/model_service';

/**
 * What the service has to read anew over all these requests, in tokens: of each what comes after the longest beginning that
 * an earlier one had marked to be remembered.
 */
export function uncachedTokens(questions: readonly ModelQuestion[]): number {
  const remembered: string[] = [];
  let sum = 0;
  for (const { body } of questions) {
    const { tools, system, messages } = body;
    const [text = '', ...marked] = partsOf(JSON.stringify([tools, system, messages]));
    const known = remembered.filter((beginning) => text.startsWith(beginning)).map(({ length }) => length);
    sum += estimateTextTokens(text.slice(Math.max(0, ...known)));
    remembered.push(...marked);
  }
  return sum;
}

const MARK = ',"cache_control":{"type":"ephemeral"}';

/** The request without its marks, and its beginnings up to each of them. */
function partsOf(request: string): string[] {
  const parts = request.split(MARK);
  return [parts.join(''), ...parts.slice(0, -1).map((_, at) => parts.slice(0, at + 1).join(''))];
}
