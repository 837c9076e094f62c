/**
 * The addresses of the maker's web sites. These lead nowhere on purpose; a build for which such sites exist
 * sets their addresses here.
 */
export const siteSettings = {
  officialSite: 'https://www.kelvo.invalid',
  /** The site where people sign in to their cloud account. */
  userSite: 'https://account.kelvo.invalid',
};
