import { startLauncher } from './builds';

/** The data folder for the next start; empty when the program isn't to start again. */
let next = '';
process.once('exit', () => {
  if (next) startLauncher(sameStart(next));
});

/** Makes the program start again once it has ended. */
export function startAgainAtEnd(userData: string): void {
  next = userData;
}

/** Cancels that: the person stays after all, and the next quit ends the program for good. */
export function endForGood(): void {
  next = '';
}

/**
 * The arguments of this run, without `--hidden` and without an address that the system may have handed over.
 */
function sameStart(userData: string): string[] {
  const given = process.argv.slice(2);
  const lasting = given.filter((argument) => !URL.canParse(argument) && argument !== '--hidden');
  // If the option is there twice, the last one counts. The first one may be a relative path that is no longer
  // right.
  return [...lasting, `--data-dir=${userData}`];
}
