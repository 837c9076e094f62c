import { setTimeout as wait } from 'node:timers/promises';
import type { SystemView, WantedView } from '../system/window';
import type { ViewBounds } from '../types';
import type { DevToolsSession } from './pipe';

/** The time between two looks for a window that is being opened. */
const STEP_MS = 50;

interface Target {
  targetId: string;
  url: string;
}

async function findTarget(page: DevToolsSession, window: WantedView['window']): Promise<string | undefined> {
  if ('targetId' in window) return window.targetId;
  const { targetInfos } = await page.pipe.send<{ targetInfos: Target[] }>('Target.getTargets');
  return targetInfos.find(({ url }) => url.includes(window.title))?.targetId;
}

/**
 * A view for systems on which only the browser itself can change its windows. It keeps its frame, and is
 * minimised instead of hidden.
 */
export class PlainView implements SystemView {
  private constructor(
    /** The page of the window that lies under the view. */
    private readonly page: DevToolsSession,
    private readonly windowId: number,
    private bounds: ViewBounds,
  ) {}

  static async take(page: DevToolsSession, { window, bounds, signal }: WantedView): Promise<PlainView> {
    for (;;) {
      const targetId = await findTarget(page, window);
      if (targetId) {
        const { windowId } = await page.pipe.send<{ windowId: number }>('Browser.getWindowForTarget', {
          targetId,
        });
        const view = new PlainView(page, windowId, bounds);
        view.hide();
        return view;
      }
      await wait(STEP_MS, undefined, { signal });
    }
  }

  setBounds(bounds: ViewBounds): void {
    this.bounds = bounds;
    void this.place();
  }

  show(): void {
    void this.change({ windowState: 'normal' }).then(() => this.place());
  }

  /** Shows the window again, which also gives it the keys. */
  focus(): void {
    this.show();
  }

  hide(): void {
    void this.change({ windowState: 'minimized' });
  }

  end(): void {}

  private async place(): Promise<void> {
    // The system's frame surrounds the page, with the title bar above it.
    const found = await this.page.attempt<{ result: { value?: [x: number, y: number] } }>(
      'Runtime.evaluate',
      {
        expression: `(() => {
        const edge = (outerWidth - innerWidth) / 2;
        return [screenX + edge, screenY + outerHeight - innerHeight - edge];
      })()`,
        returnByValue: true,
      },
    );
    const [x, y] = found?.result.value ?? [0, 0];
    const { width, height } = this.bounds;
    await this.change({
      left: Math.round(x + this.bounds.x),
      top: Math.round(y + this.bounds.y),
      width,
      height,
    });
  }

  private async change(bounds: object): Promise<void> {
    await this.page.pipe.attempt('Browser.setWindowBounds', { windowId: this.windowId, bounds });
  }
}
