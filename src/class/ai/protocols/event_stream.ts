import { setImmediate as nextTurn } from 'node:timers/promises';
import { say } from '../../../common/say';

/** No event comes near this length. Beyond it the answer is something else, and would fill the memory. */
const MOST_HELD_CHARACTERS = 16 * 1024 * 1024;
/** The longest answers of all models, a word an event, have some 100 MB. A longer one would never end. */
const MOST_BYTES = 256 * 1024 * 1024;

/** What is left of a stream that has ended without its last event. */
export interface EventStreamRest {
  /** The last piece, which no line feed has ended. */
  lastLine: string;
  /**
   * The whole answer, if no line was an event: some services answer in one piece, whatever they are asked.
   */
  plainText: string;
}

/** The data in a line of a stream; undefined for comments, names of events and other lines without any. */
export function dataOf(line: string): string | undefined {
  const text = line.trim();
  return text.startsWith('data:') ? text.slice('data:'.length).trim() : undefined;
}

/**
 * Hands the data of each line on as soon as it is whole: services send one JSON document a line. Ends with
 * the stream, or when `onData` tells that it has the whole answer; then nothing is given back.
 */
export async function readEventStream(
  body: AsyncIterable<Uint8Array>,
  onData: (data: string) => boolean,
): Promise<EventStreamRest | undefined> {
  const decoder = new TextDecoder();
  const rest: EventStreamRest = { lastLine: '', plainText: '' };
  let hasData = false;
  let length = 0;

  /** Only new text is searched for the ends of lines, since an event can be long and its pieces short. */
  const take = (text: string): boolean => {
    let start = 0;
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
      const data = dataOf(rest.lastLine + text.slice(start, end));
      rest.lastLine = '';
      start = end + 1;
      if (data === undefined) continue;
      hasData = true;
      // An empty event is only a sign of life.
      if (data && onData(data)) return true;
    }
    rest.lastLine += text.slice(start);
    rest.plainText = hasData ? '' : rest.plainText + text;
    if (Math.max(rest.lastLine.length, rest.plainText.length) > MOST_HELD_CHARACTERS) {
      throw new Error(say('AI_ANSWER_TOO_LONG'));
    }
    return false;
  };

  for await (const chunk of body) {
    length += chunk.length;
    if (length > MOST_BYTES) throw new Error(say('AI_ANSWER_TOO_LONG'));
    if (take(decoder.decode(chunk, { stream: true }))) return undefined;
    // A server nearby sends megabytes in one turn, and every terminal's keys would wait for them.
    await nextTurn();
  }
  return take(decoder.decode()) ? undefined : rest;
}
