import { requireHandle } from '../common/common';
import { ServiceBase } from './base';

export class Settings extends ServiceBase {
  static get() {
    return Settings.ok({ app: requireHandle('store').get('app') });
  }
}
