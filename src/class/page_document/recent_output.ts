/** Some thousand lines. Between one and two of these are kept, so that nothing is cut while a shell prints. */
const PART_CHARACTERS = 128 * 1024;
/** By these a program switches what a terminal does: the screen of its own, the mouse, the marks around a paste. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const MODES = /\x1b\[\?([\d;]+)([hl])/g;
/** No longer than such a sequence, which may lie across the cut. */
const SEAM = 24;

/** What a terminal has printed last, as it came, for a page that has to draw it anew. */
export class RecentOutput {
  private older = '';
  private newer = '';
  /** What the dropped part has switched, the latest last. */
  private readonly modes = new Map<string, string>();
  private isCut = false;

  add(text: string): void {
    this.newer += text;
    if (this.newer.length < PART_CHARACTERS) return;
    this.isCut ||= this.older !== '';
    for (const [sequence, mode = ''] of (this.older + this.newer.slice(0, SEAM)).matchAll(MODES)) {
      this.modes.delete(mode);
      this.modes.set(mode, sequence);
    }
    this.older = this.newer;
    this.newer = '';
  }

  read(): string {
    // The first line may lack its beginning.
    const start = this.isCut ? this.older.indexOf('\n') + 1 : 0;
    return [...this.modes.values()].join('') + this.older.slice(start) + this.newer;
  }

  clear(): void {
    this.older = '';
    this.newer = '';
    this.modes.clear();
  }
}
