import x11, { type XEvent } from 'x11';
import type { ShellClipboard } from '../types';
import type { XDisplay } from './x11_display';

/**
 * If the program that owns the clipboard hasn't answered by then, it has hung, and the clipboard counts as
 * empty.
 */
const ANSWER_MS = 2000;
const NEW_VALUE = 0;
const NOW = 0;
const NOBODY = 0;
const REFUSED = 0;
const ANSWER = 'KV_TERM_CLIPBOARD';

interface Answer {
  type: number;
  units: 8 | 32;
  bytes: Buffer;
}

/** The clipboard of X11. Its content stays in the program that has copied it, which is asked for it. */
export class X11Clipboard implements ShellClipboard {
  private readonly window: number;
  /** The last request. All answers arrive in the same property, so requests are made one after the other. */
  private last: Promise<unknown> = Promise.resolve();
  /** The content that this program offers, by the formats' atoms. */
  private offer = new Map<number, Answer>();

  constructor(private readonly display: XDisplay) {
    const { client, root } = display;
    this.window = client.AllocID();
    client.CreateWindow(this.window, root, 0, 0, 1, 1);
    client.ChangeWindowAttributes(this.window, { eventMask: x11.eventMask.PropertyChange });
    client.on('event', (event) => {
      if (event.name === 'SelectionRequest') this.answer(event);
    });
  }

  async write(format: string, content: Buffer): Promise<void> {
    const names = ['TARGETS', 'ATOM', format, 'CLIPBOARD'];
    const [targets = 0, atom = 0, own = 0, clipboard = 0] = await Promise.all(
      names.map((name) => this.display.atom(name)),
    );
    this.offer = new Map([
      [targets, { type: atom, units: 32, bytes: Buffer.from(Uint32Array.of(targets, own).buffer) }],
      [own, { type: own, units: 8, bytes: content }],
    ]);
    this.display.client.SetSelectionOwner(this.window, clipboard, NOW);
  }

  async clear(): Promise<void> {
    this.offer.clear();
    this.display.client.SetSelectionOwner(NOBODY, await this.display.atom('CLIPBOARD'), NOW);
  }

  async formats(): Promise<string[]> {
    const atoms = await this.readBytes('TARGETS');
    const names = Array.from({ length: atoms.length / 4 }, (_, at) =>
      this.display.atomName(atoms.readUInt32LE(at * 4)),
    );
    return (await Promise.all(names)).filter((name) => name !== null);
  }

  async readText(format: string): Promise<string> {
    return (await this.readBytes(format)).toString('utf8');
  }

  async takenAt(): Promise<number | undefined> {
    const time = await this.readBytes('TIMESTAMP');
    return time.length < 4 ? undefined : time.readUInt32LE();
  }

  /** The clipboard's content in a format; empty when it has no such format. */
  readBytes(format: string): Promise<Buffer> {
    const answer = this.last.then(() => this.ask(format));
    this.last = answer;
    return answer;
  }

  private async ask(format: string): Promise<Buffer> {
    const { client } = this.display;
    const clipboard = await this.display.atom('CLIPBOARD');
    const target = await this.display.atom(format);
    const owner = await this.display.ask<number>((answer) => client.GetSelectionOwner(clipboard, answer));
    // The program's own content is read directly. A request would go through the desktop, which may be too
    // busy to answer in time.
    if (owner === this.window) return this.offer.get(target)?.bytes ?? Buffer.alloc(0);
    const property = await this.display.atom(ANSWER);
    // An answer for another format belongs to an earlier request, and came too late.
    const answer = this.next((event) => event.name === 'SelectionNotify' && event.target === target);
    client.ConvertSelection(this.window, clipboard, target, property, NOW);
    if (!(await answer)?.property) return Buffer.alloc(0);
    const content = await this.display.property(this.window, ANSWER);
    const isWhole = content?.type !== (await this.display.atom('INCR'));
    return isWhole ? (content?.data ?? Buffer.alloc(0)) : this.readPieces(property);
  }

  /** Answers a request for the content that this program offers. */
  private answer({ requestor = 0, selection, target = 0, property, time }: XEvent): void {
    const { client } = this.display;
    const answer = this.offer.get(target);
    // Very old programs name no property for the answer. They look for it under the name of the format.
    const place = property || target;
    if (answer) this.display.setBytes(requestor, place, answer.type, answer.units, answer.bytes);
    const told = { requestor, selection, target, property: answer ? place : REFUSED, time, seq: 0 };
    client.SendEvent(requestor, 0, 0, { name: 'SelectionNotify', ...told });
  }

  /**
   * Reads large content, which comes in pieces. Deleting a piece asks for the next one, and an empty piece is
   * the last.
   */
  private async readPieces(property: number): Promise<Buffer> {
    const pieces: Buffer[] = [];
    for (;;) {
      const arrival = this.next(({ name, state }) => name === 'PropertyNotify' && state === NEW_VALUE);
      this.display.client.DeleteProperty(this.window, property);
      const piece = (await arrival) && (await this.display.property(this.window, ANSWER));
      if (!piece?.data.length) return Buffer.concat(pieces);
      pieces.push(piece.data);
    }
  }

  private next(fits: (event: XEvent) => boolean): Promise<XEvent | null> {
    const { client } = this.display;
    return new Promise((resolve) => {
      const finish = (event: XEvent | null) => {
        clearTimeout(timer);
        client.off('event', receive);
        resolve(event);
      };
      const receive = (event: XEvent) => {
        if ((event.requestor ?? event.wid) === this.window && fits(event)) finish(event);
      };
      const timer = setTimeout(finish, ANSWER_MS, null).unref();
      client.on('event', receive);
    });
  }
}
