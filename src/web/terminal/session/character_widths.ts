import { Unicode11Addon } from '@xterm/addon-unicode11';
import type { IUnicodeVersionProvider, Terminal } from '@xterm/xterm';

/** The pictures of Unicode begin here. Some are newer than the library's table of widths. */
const FIRST_PICTURE = 0x1f300;
const WIDE_BY_DEFAULT = /^\p{Emoji_Presentation}$/u;

/**
 * Gives each character as many cells as programs on servers count for it. Where the two differ, every later
 * column of the line is wrong.
 */
export function countCellsAsServersDo(emulator: Pick<Terminal, 'unicode'>): void {
  const { unicode } = emulator;
  const register = (known: IUnicodeVersionProvider) => {
    const wcwidth = (codepoint: number): 0 | 1 | 2 =>
      codepoint >= FIRST_PICTURE && WIDE_BY_DEFAULT.test(String.fromCodePoint(codepoint))
        ? 2
        : known.wcwidth(codepoint);
    const provider = Object.assign(Object.create(known), { version: 'server', wcwidth });
    unicode.register(provider);
  };
  new Unicode11Addon().activate({ unicode: { register } } as unknown as Terminal);
  unicode.activeVersion = 'server';
}
