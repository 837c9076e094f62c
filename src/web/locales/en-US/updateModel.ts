export default {
  verTit: 'New version available',
  tipTitle: 'A new version is available',
  currentVersion: 'Current',
  latestVersion: 'Latest',
  updateTime: 'Updated',
  later: 'Remind me later',
  checkboxLabel: 'Don’t show this again',
  cancel: 'Skip',
  affirm: 'Update',
};
