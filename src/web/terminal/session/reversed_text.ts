import type { Terminal } from '@xterm/xterm';

/** The emulator's own colours, which are one object each. */
type Color = object;

type MendContrast = (
  element: HTMLElement,
  ground: Color,
  text: Color,
  cell: { isInverse(): number },
  ...overrides: unknown[]
) => boolean;

/** What the emulator draws rows with, of which its types say nothing. */
interface RowPainter {
  _applyMinimumContrast: MendContrast;
  _themeService: { colors: { foreground: Color; background: Color } };
}

/**
 * Has reversed text, such as a table's head or a hit of a search, stand in full contrast in an open terminal. It is drawn
 * in the colour of the ground, but the emulator takes it for text of the usual colour on a ground of the same one.
 */
export function keepReversedTextReadable(emulator: Terminal): void {
  const { _core } = emulator as unknown as {
    _core: { _renderService: { _renderer: { value: { _rowFactory: RowPainter } } } };
  };
  const painter = _core._renderService._renderer.value._rowFactory;
  const mend = painter._applyMinimumContrast.bind(painter);
  painter._applyMinimumContrast = (element, ground, text, cell, ...overrides) => {
    const { foreground, background } = painter._themeService.colors;
    const isGroundColor = cell.isInverse() !== 0 && text === foreground;
    return mend(element, ground, isGroundColor ? background : text, cell, ...overrides);
  };
}
