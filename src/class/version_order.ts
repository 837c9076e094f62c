/**
 * Whether one version of the program is later than another. The trial releases of a version come before it.
 */
export function isLaterVersion(version: string, than: string): boolean {
  const [[release, trial], [otherRelease, otherTrial]] = [split(version), split(than)];
  const order = compare(release, otherRelease);
  if (order !== 0) return order > 0;
  if (trial === '' || otherTrial === '') return trial === '' && otherTrial !== '';
  return compare(trial, otherTrial) > 0;
}

/** "3.2.0-beta.1" is the trial "beta.1" of release "3.2.0". */
function split(version: string): [release: string, trial: string] {
  const [release = '', ...trial] = version.split('-');
  return [release, trial.join('-')];
}

const compare = (one: string, other: string) => one.localeCompare(other, 'en', { numeric: true });
