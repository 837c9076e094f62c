import type { ServiceResult } from '../types/service_result';
import { ServiceBase } from './base';

/** The embedded views that show panels' web consoles. None can be opened yet. */
export class PanelWindow extends ServiceBase {
  static show(_key: string): ServiceResult {
    return noView();
  }

  static hide(_key: string): ServiceResult {
    return noView();
  }

  static destroy(_key: string): ServiceResult {
    return noView();
  }

  static reloadIgnoreCache(_key: string): ServiceResult {
    return noView();
  }
}

function noView() {
  return ServiceBase.err('视图不存在');
}
