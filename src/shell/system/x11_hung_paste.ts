import { setTimeout as wait } from 'node:timers/promises';
import type { XEvent } from 'x11';
import type { XDisplay } from './x11_display';

/** In milliseconds. A program that has copied hands its text over at once, or has hung. */
const ANSWER_MS = 2000;
/** The browser asks for one form after the other, each of them as long as it takes. */
const REFUSE_MS = 1000;
const REFUSE_EVERY_MS = 10;

const SELECTIONS = ['CLIPBOARD', 'PRIMARY'];
/** What the browser asks for. */
const FORMS = [
  ...['TARGETS', 'UTF8_STRING', 'STRING', 'TEXT', 'text/plain', 'text/plain;charset=utf-8'],
  ...['text/html', 'text/uri-list', 'image/png', 'text/rtf', 'image/svg+xml', 'chromium/x-web-custom-data'],
];
/** The name of the window that it asks with. */
const ASKER = 'Chromium clipboard';

const NOW = 0;
const REFUSED = 0;

/**
 * The browser waits for ever for what another program has copied, and its page stands still meanwhile. When that
 * program answers nobody, the browser is refused in its place.
 */
export class HungPaste {
  private readonly asker: number;
  private isWatching = false;

  constructor(
    private readonly display: XDisplay,
    /** One of the browser's. */
    private readonly window: number,
  ) {
    this.asker = display.client.AllocID();
    display.client.CreateWindow(this.asker, display.root, 0, 0, 1, 1);
  }

  /** The browser is about to ask. */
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
