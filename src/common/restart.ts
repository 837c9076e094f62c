import { startLauncher } from './builds';

/** The data folder of the start that follows this run; empty where none does. */
let next = '';
process.once('exit', () => {
  if (next) startLauncher(sameStart(next));
});

/** Has the program start again once it has ended. */
export function startAgainAtEnd(userData: string): void {
  next = userData;
}

/** The person stays after all, and a later end is one. */
export function endForGood(): void {
  next = '';
}

/** As this run was started, but in sight, and without the address that it may have been handed. */
function sameStart(userData: string): string[] {
  const given = process.argv.slice(2);
  const lasting = given.filter((argument) => !URL.canParse(argument) && argument !== '--hidden');
  // The last one counts, and a folder may have been named from where this start was made.
  return [...lasting, `--data-dir=${userData}`];
}
