import { decodeMessages, encodeMessages } from '../../src/bridge/wire';

/** An answer as it reaches the page, where packed lists are lists again. */
export function asInPage(answer: unknown): unknown {
  const pieces: unknown[][] = [];
  const frames = encodeMessages([['event', '', answer]]);
  const texts = frames.map((frame) => (typeof frame === 'string' ? frame : new TextDecoder().decode(frame)));
  return texts.flatMap((text) => decodeMessages(text, pieces))[0]?.[2];
}
