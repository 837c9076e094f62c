export default {
  navigation: 'Main navigation',
  moreTabs: 'More tabs',
  minimise: 'Minimize',
  maximise: 'Maximize',
  restore: 'Restore',
  close: 'Close',
  reload: 'Reload',
} as const;
