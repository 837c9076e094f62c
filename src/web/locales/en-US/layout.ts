export default {
  navigation: 'Main navigation',
  foldPane: 'Hide the side pane',
  unfoldPane: 'Show the side pane',
  moreTabs: 'More tabs',
  minimise: 'Minimize',
  maximise: 'Maximize',
  restore: 'Restore',
  close: 'Close',
  reload: 'Reload',
} as const;
