import { keepWorkspace, takeOverWorkspace } from '../class/page_document/workspace';
import { answer, ServiceBase } from './base';

/** Keeps what a page has open, for the next page. */
export class Workspace extends ServiceBase {
  static keep(state: string) {
    return answer(() => keepWorkspace(state));
  }

  static takeOver() {
    return answer(takeOverWorkspace);
  }
}
