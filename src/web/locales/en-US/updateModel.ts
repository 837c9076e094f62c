/**
 * Labels for the notice of a new version, including the choice to be reminded later.
 */
export default {
  tipTitle: 'A new version is available',
  latestVersion: 'Latest',
  updateTime: 'Updated',
  later: 'Remind me later',
};
