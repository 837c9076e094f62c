import type { Terminal } from '@xterm/xterm';

/** The emulator's object for a colour. It has one for each, so they can be compared by identity. */
type Color = object;

type MendContrast = (
  element: HTMLElement,
  ground: Color,
  text: Color,
  cell: { isInverse(): number },
  ...overrides: unknown[]
) => boolean;

/** The part of the emulator that draws rows, which its types don't describe. */
interface RowPainter {
  _applyMinimumContrast: MendContrast;
  _themeService: { colors: { foreground: Color; background: Color } };
}

/**
 * Draws reversed text, such as a table's head or a hit of a search, in full contrast. Its colour is that of
 * the background, but when the emulator checks the contrast, it takes this for the usual text colour on a
 * background of the same colour, and would change it.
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
