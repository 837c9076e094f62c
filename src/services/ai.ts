import { listTemplates } from '../class/ai/templates';
import { answer, ServiceBase } from './base';

/** The saved AI providers and their models. No key ever leaves the main process. */
export class AiProvider extends ServiceBase {
  /** What the program knows of vendors and their models. */
  static templates() {
    return answer(listTemplates);
  }
}
