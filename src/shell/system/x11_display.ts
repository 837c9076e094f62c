import x11, { type XClient, type XEvent } from 'x11';

const { SubstructureNotify, SubstructureRedirect } = x11.eventMask;
const ANY_TYPE = 0;
/** More than the size of any property, in units of four bytes, to read each as a whole. */
const WHOLE = 0x1fffffff;
/** The size of the pieces in which a property is written. The package's requests hold less than 256 KiB. */
const PIECE_BYTES = 128 * 1024;
const REPLACE = 0;
const APPEND = 2;

/** Marks a request to the window manager as the person's own wish. Such requests aren't refused. */
export const FROM_PERSON = 2;
/** In a message about the state of a window: take the state away. */
export const REMOVE = 0;

/** The place of a window on the screen. */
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

/** A connection to the X server that returns answers as promises, and finds atoms by their names. */
export class XDisplay {
  private readonly atoms = new Map<string, Promise<number>>();
  private readonly watched = new Map<number, number>();

  private constructor(
    readonly client: XClient,
    readonly root: number,
  ) {
    // Errors come up when a window closes while it is being asked about. The answer is then null, so they can
    // be ignored.
    client.on('error', () => {});
    // Each watched window needs a listener, so their number isn't limited.
    client.setMaxListeners(0);
  }

  static open(): Promise<XDisplay> {
    return new Promise((resolve, reject) => {
      const client = x11.createClient({ shm: false }, (error, display) => {
        const root = display?.screen[0]?.root;
        if (error || root === undefined) reject(error ?? new Error('The X server has no screen.'));
        else resolve(new XDisplay(display.client, root));
      });
      // The package reports a refused connection in both ways.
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

  /** The 32-bit values of a property; none when it is missing. */
  async numbers(window: number, name: string): Promise<number[]> {
    const { data } = (await this.property(window, name)) ?? { data: Buffer.alloc(0) };
    return Array.from({ length: data.length / 4 }, (_, at) => data.readUInt32LE(at * 4));
  }

  /** Writes a property of any length. `units` is the size of the type's elements in bits. */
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

  /** The window's place on the screen; null when the window is gone. */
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

  /** Whether the window is hidden or minimised; false when it is gone. */
  async isUnmapped(window: number): Promise<boolean> {
    const found = await this.ask<{ mapState: number }>((answer) =>
      this.client.GetWindowAttributes(window, answer),
    );
    return found?.mapState === 0;
  }

  unmap(window: number): void {
    this.client.UnmapWindow(window);
    // If the window was minimised, it is unmapped already. Only this event makes the window manager forget
    // it.
    this.client.SendEvent(this.root, 0, SubstructureNotify | SubstructureRedirect, {
      name: 'UnmapNotify',
      event: this.root,
      wid: window,
      fromConfigure: false,
    });
  }

  /** Sends the window manager a request about a window. */
  async tellManager(window: number, message: string, data: number[]): Promise<void> {
    this.client.SendClientMessage(this.root, window, await this.atom(message), 32, data);
  }

  /** Calls the listener for each event about a window. The returned function ends that. */
  watch(window: number, events: number, listener: (event: XEvent) => void): () => void {
    // Each choice of events replaces the earlier one, so this one includes all that are watched already.
    const all = (this.watched.get(window) ?? 0) | events;
    this.watched.set(window, all);
    this.client.ChangeWindowAttributes(window, { eventMask: all });
    const only = (event: XEvent) => {
      if (event.wid === window || event.parent === window) listener(event);
    };
    this.client.on('event', only);
    return () => this.client.off('event', only);
  }

  /**
   * Sends a request and returns the answer; null when the server refuses, which it does when the window is
   * gone.
   */
  ask<T>(request: (answer: (error: Error | null, value: T) => true) => void): Promise<T | null> {
    return new Promise((resolve) => {
      request((error, value) => {
        resolve(error ? null : value);
        return true;
      });
    });
  }
}
