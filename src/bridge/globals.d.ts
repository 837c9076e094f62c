import type { PageEventBridges } from './events';
import type { PageServices } from './services';
import type { PageUtils } from './utils';

declare global {
  /** The objects that the bridge adds to the page before the page's scripts run. */
  interface Window extends PageServices, PageEventBridges {
    utils: PageUtils;
  }
}
