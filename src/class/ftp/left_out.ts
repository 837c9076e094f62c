import { say } from '../../common/say';

type Reason =
  | 'FTP_NAMES_ALIKE'
  | 'FTP_FILES_REFUSED'
  | 'FTP_KINDS_LEFT_OUT'
  | 'FTP_NAMES_WITH_BREAKS'
  | 'LOCAL_FILES_UNREADABLE'
  | 'LOCAL_NAMES_ALIKE'
  | 'LOCAL_NAMES_INVALID';

/** More of them would hide what is to be done. */
const NAMED_PATHS = 5;

/** What of a folder can't be moved, while all the rest is: the person hears of it in the end. */
export class LeftOut {
  private readonly paths = new Map<Reason, string[]>();

  add(reason: Reason, path: string): void {
    this.paths.set(reason, [...(this.paths.get(reason) ?? []), path]);
  }

  /** Empty where nothing is. */
  get told(): string {
    const tell = ([reason, paths]: [Reason, string[]]) => {
      const some = paths.slice(0, NAMED_PATHS).map((path) => path.replace(/[\r\n]+/g, ' '));
      const more = paths.length > NAMED_PATHS ? ` … (${paths.length})` : '';
      return say(reason, { paths: some.join('、') + more });
    };
    return [...this.paths].map(tell).join('\n');
  }
}
