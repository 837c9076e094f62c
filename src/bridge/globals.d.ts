import type { PageEventBridges } from './events';
import type { PageServices } from './services';
import type { PageUtils } from './utils';

declare global {
  /** What the bridge places into the page ahead of its scripts. */
  interface Window extends PageServices, PageEventBridges {
    utils: PageUtils;
  }
}
