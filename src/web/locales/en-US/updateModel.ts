export default {
  tipTitle: 'A new version is available',
  currentVersion: 'Current',
  latestVersion: 'Latest',
  updateTime: 'Updated',
  later: 'Remind me later',
  affirm: 'Update',
};
