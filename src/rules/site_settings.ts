/** The maker's sites. What stands here leads nowhere on purpose; a build that has such sites sets theirs. */
export const siteSettings = {
  officialSite: 'https://www.kelvo.invalid',
  /** Where people sign in to their cloud account. */
  userSite: 'https://account.kelvo.invalid',
};
