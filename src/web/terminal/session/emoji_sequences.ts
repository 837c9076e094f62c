import type { Terminal } from '@xterm/xterm';

/** Several characters with cells of their own that fonts draw as one picture: a family, a skin tone, a flag. */
const SEQUENCE = /\p{ExtPict}\ufe0f?(?:\p{EMod}|\u200d\p{ExtPict}\ufe0f?)+|\p{RI}{2}/gu;

/**
 * Makes each of these pictures fill the cells of all its characters. Otherwise the rest of the line moves to
 * the left.
 */
export function drawEmojiSequencesInPlace(emulator: Pick<Terminal, 'registerCharacterJoiner'>): void {
  emulator.registerCharacterJoiner((text) =>
    [...text.matchAll(SEQUENCE)].map((match) => [match.index, match.index + match[0].length]),
  );
}
