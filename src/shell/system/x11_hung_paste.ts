import { setTimeout as wait } from 'node:timers/promises';
import type { XEvent } from 'x11';
import type { XDisplay } from './x11_display';

/**
 * In milliseconds. A program hands over what it has copied at once. If it takes longer than this, it has
 * hung.
 */
const ANSWER_MS = 2000;
/**
 * In milliseconds. The refusals are repeated for this long, since the browser asks for one format after the
 * other.
 */
const REFUSE_MS = 1000;
const REFUSE_EVERY_MS = 10;

const SELECTIONS = ['CLIPBOARD', 'PRIMARY'];
/** The formats that the browser asks for. */
const FORMS = [
  ...['TARGETS', 'UTF8_STRING', 'STRING', 'TEXT', 'text/plain', 'text/plain;charset=utf-8'],
  ...['text/html', 'text/uri-list', 'image/png', 'text/rtf', 'image/svg+xml', 'chromium/x-web-custom-data'],
];
/** The name of the window by which the browser asks. */
const ASKER = 'Chromium clipboard';

const NOW = 0;
const REFUSED = 0;

/**
 * Ends a paste that waits for a program that has hung. The browser would wait for the copied content forever,
 * and its page would stand still. If the program doesn't answer, this class sends the browser a refusal in
 * its place.
 */
export class HungPaste {
  private readonly asker: number;
  private isWatching = false;

  constructor(
    private readonly display: XDisplay,
    /** Any window of the browser. */
    private readonly window: number,
  ) {
    this.asker = display.client.AllocID();
    display.client.CreateWindow(this.asker, display.root, 0, 0, 1, 1);
  }

  /** To be called right before the browser asks for the clipboard. */
  async watch(): Promise<void> {
    if (this.isWatching) return;
    this.isWatching = true;
    await Promise.all(
      SELECTIONS.map(async (name) => {
        const selection = await this.display.atom(name);
        if (!(await this.isAnswered(selection))) await this.refuse(selection);
      }),
    );
    this.isWatching = false;
  }

  private async isAnswered(selection: number): Promise<boolean> {
    const { client } = this.display;
    const form = await this.display.atom('TARGETS');
    return new Promise((resolve) => {
      const finish = (answered: boolean) => {
        clearTimeout(timer);
        client.off('event', receive);
        resolve(answered);
      };
      const receive = (event: XEvent) => {
        if (event.requestor === this.asker && event.selection === selection) finish(true);
      };
      const timer = setTimeout(finish, ANSWER_MS, false).unref();
      client.on('event', receive);
      client.ConvertSelection(this.asker, selection, form, form, NOW);
    });
  }

  private async refuse(selection: number): Promise<void> {
    const { client } = this.display;
    const requestor = await this.findBrowsersAsker();
    const forms = await Promise.all(FORMS.map((form) => this.display.atom(form)));
    if (requestor === undefined) return;
    for (let past = 0; past < REFUSE_MS; past += REFUSE_EVERY_MS) {
      for (const target of forms) {
        const refusal = { requestor, selection, target, property: REFUSED, time: NOW, seq: 0 };
        client.SendEvent(requestor, 0, 0, { name: 'SelectionNotify', ...refusal });
      }
      await wait(REFUSE_EVERY_MS, undefined, { ref: false });
    }
  }

  private async findBrowsersAsker(): Promise<number | undefined> {
    const { display, window } = this;
    const tree = await display.ask<{ children: number[] }>((answer) =>
      display.client.QueryTree(display.root, answer),
    );
    const own = (tree?.children ?? []).filter((one) => display.isOfSameProgram(one, window));
    const names = await Promise.all(own.map((one) => display.property(one, 'WM_NAME')));
    return own[names.findIndex((name) => String(name?.data) === ASKER)];
  }
}
