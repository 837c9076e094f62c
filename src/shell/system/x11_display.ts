import x11, { type XClient, type XEvent } from 'x11';

const { SubstructureNotify, SubstructureRedirect } = x11.eventMask;
const ANY_TYPE = 0;
/** More than any property holds, in units of four bytes. */
const WHOLE = 0x1fffffff;
/** A request of the package holds less than 256 KiB. */
const PIECE_BYTES = 128 * 1024;
const REPLACE = 0;
const APPEND = 2;

/** We speak for the person at the screen, from whom no window manager keeps a window back. */
export const FROM_PERSON = 2;
/** What a message does to a state of a window. */
export const REMOVE = 0;

/** On the screen. */
export interface XPlace {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface XProperty {
  type: number;
  data: Buffer;
}

/** One connection to the X server, with promises for its answers and names for its atoms. */
export class XDisplay {
  private readonly atoms = new Map<string, Promise<number>>();
  private readonly watched = new Map<number, number>();

  private constructor(
    readonly client: XClient,
    readonly root: number,
  ) {
    // A window that closes while it is asked about is no failure of ours; its questions answer null.
    client.on('error', () => {});
    // One for each window that is watched.
    client.setMaxListeners(0);
  }

  static open(): Promise<XDisplay> {
    return new Promise((resolve, reject) => {
      const client = x11.createClient({ shm: false }, (error, display) => {
        const root = display?.screen[0]?.root;
        if (error || root === undefined) reject(error ?? new Error('The X server has no screen.'));
        else resolve(new XDisplay(display.client, root));
      });
      // The package reports a refused connection both ways.
      client.once('error', reject);
    });
  }

  atom(name: string): Promise<number> {
    const known = this.atoms.get(name);
    if (known) return known;
    const atom = this.ask<number>((answer) => this.client.InternAtom(false, name, answer)).then(
      (number) => number ?? 0,
    );
    this.atoms.set(name, atom);
    return atom;
  }

  atomName(atom: number): Promise<string | null> {
    return this.ask((answer) => this.client.GetAtomName(atom, answer));
  }

  /** Null when the window or the property doesn't exist. */
  async property(window: number, name: string): Promise<XProperty | null> {
    const atom = await this.atom(name);
    const found = await this.ask<XProperty>((answer) =>
      this.client.GetProperty(0, window, atom, ANY_TYPE, 0, WHOLE, answer),
    );
    return found && found.type !== 0 ? found : null;
  }

  /** The property's 32-bit values, none when it is missing. */
  async numbers(window: number, name: string): Promise<number[]> {
    const { data } = (await this.property(window, name)) ?? { data: Buffer.alloc(0) };
    return Array.from({ length: data.length / 4 }, (_, at) => data.readUInt32LE(at * 4));
  }

  /** Of any length; the units are what the type consists of, in bits. */
  setBytes(window: number, property: number, type: number, units: 8 | 32, bytes: Buffer): void {
    for (let at = 0; at === 0 || at < bytes.length; at += PIECE_BYTES) {
      const piece = bytes.subarray(at, at + PIECE_BYTES);
      this.client.ChangeProperty(at === 0 ? REPLACE : APPEND, window, property, type, units, piece);
    }
  }

  async setNumbers(window: number, name: string, type: string, values: number[]): Promise<void> {
    const [property, kind] = await Promise.all([this.atom(name), this.atom(type)]);
    this.client.ChangeProperty(0, window, property, kind, 32, values);
  }

  /** Null when the window has gone. */
  async place(window: number): Promise<XPlace | null> {
    const [size, corner] = await Promise.all([
      this.ask<{ width: number; height: number }>((answer) => this.client.GetGeometry(window, answer)),
      this.ask<{ destX: number; destY: number }>((answer) =>
        this.client.TranslateCoordinates(window, this.root, 0, 0, answer),
      ),
    ]);
    return size && corner && { x: corner.destX, y: corner.destY, width: size.width, height: size.height };
  }

  isOfSameProgram(one: number, other: number): boolean {
    const ofProgram = ~this.client.display.resource_mask;
    return (one & ofProgram) === (other & ofProgram);
  }

  /** False also for one that has gone. */
  async isUnmapped(window: number): Promise<boolean> {
    const found = await this.ask<{ mapState: number }>((answer) =>
      this.client.GetWindowAttributes(window, answer),
    );
    return found?.mapState === 0;
  }

  unmap(window: number): void {
    this.client.UnmapWindow(window);
    // A minimised window is unmapped already; only this tells the manager to forget it.
    this.client.SendEvent(this.root, 0, SubstructureNotify | SubstructureRedirect, {
      name: 'UnmapNotify',
      event: this.root,
      wid: window,
      fromConfigure: false,
    });
  }

  /** Asks the window manager to do something with a window. */
  async tellManager(window: number, message: string, data: number[]): Promise<void> {
    this.client.SendClientMessage(this.root, window, await this.atom(message), 32, data);
  }

  /** Calls back for each event about one window, until the returned function is called. */
  watch(window: number, events: number, listener: (event: XEvent) => void): () => void {
    // A later choice of events replaces an earlier one, so each asks for those of all.
    const all = (this.watched.get(window) ?? 0) | events;
    this.watched.set(window, all);
    this.client.ChangeWindowAttributes(window, { eventMask: all });
    const only = (event: XEvent) => {
      if (event.wid === window || event.parent === window) listener(event);
    };
    this.client.on('event', only);
    return () => this.client.off('event', only);
  }

  /** Null when the server refuses, which it does when the window has gone. */
  ask<T>(request: (answer: (error: Error | null, value: T) => true) => void): Promise<T | null> {
    return new Promise((resolve) => {
      request((error, value) => {
        resolve(error ? null : value);
        return true;
      });
    });
  }
}
