/**
 * Some disks and servers take names for one that differ only in their case or in how an accent is written. Such names
 * give the same text here.
 */
export const withoutCase = (path: string) => path.normalize().toLowerCase();

/**
 * Lets files whose names may be one go one after the other, so that the second one is compared with the first when that
 * is there.
 */
export class AlikeNames {
  private readonly last = new Map<string, Promise<unknown>>();

  async inTurn(path: string, move: () => Promise<void>): Promise<void> {
    const name = withoutCase(path);
    const turn = this.last.get(name)?.then(move) ?? move();
    this.last.set(
      name,
      turn.catch(() => {}),
    );
    await turn;
  }
}
