import { keepWorkspace, takeOverWorkspace } from '../class/page_document/workspace';
import { answer, ServiceBase } from './base';

/** What a page has open, for the one that comes after it. */
export class Workspace extends ServiceBase {
  static keep(state: string) {
    return answer(() => keepWorkspace(state));
  }

  static takeOver() {
    return answer(takeOverWorkspace);
  }
}
