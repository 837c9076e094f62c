/** Whether one version of the program came out after another. */
export function isLaterVersion(version: string, than: string): boolean {
  return version.localeCompare(than, 'en', { numeric: true }) > 0;
}
